// Solves a dense linear system and multiplies two matrices through the public names, and tells how far the
// result is off and how near the speed comes to what the processor can do.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

#include "../bench/limits.hpp"

extern "C" {
void dgesv_(const int* n, const int* nrhs, double* a, const int* lda, int* ipiv, double* b, const int* ldb,
            int* info);
void dgemm_(const char* transa, const char* transb, const int* m, const int* n, const int* k,
            const double* alpha, const double* a, const int* lda, const double* b, const int* ldb,
            const double* beta, double* c, const int* ldc);
int jorv_serv_cpu_detect();
int jorv_serv_get_max_threads();
}

namespace {

constexpr const char* sets[]{"SSE2", "SSE3", "SSSE3", "SSE4.2", "AVX", "AVX2", "AVX-512"};

// The largest |A x - b| as a multiple of what rounding alone may leave.
double residual(int n, const std::vector<double>& a, const std::vector<double>& x,
                const std::vector<double>& b) {
  double worst = 0, norm_a = 0, norm_x = 0;
  for (int i = 0; i < n; ++i) {
    long double r = -b[i], row = 0;
    for (int j = 0; j < n; ++j)
      r += static_cast<long double>(a[i + std::size_t(j) * n]) * x[j],
          row += std::fabs(a[i + std::size_t(j) * n]);
    worst = std::max(worst, std::fabs(double(r)));
    norm_a = std::max(norm_a, double(row));
    norm_x = std::max(norm_x, std::fabs(x[i]));
  }
  return worst / (n * norm_a * norm_x * 0x1p-53);
}

void tell(const char* what, int n, double flops, double seconds, double limit) {
  std::printf("%s of order %d: %.3f s, %.0f GFLOP/s, %.0f %% of what the processor can do\n", what, n,
              seconds, flops / seconds / 1e9, 100 * flops / seconds / limit);
}

}  // namespace

int main() {
  const int n = 4000, one = 1;
  std::vector<double> a(std::size_t(n) * n), b(n), product(a.size());
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> uniform(-1, 1);
  for (double& v : a) v = uniform(random);
  for (double& v : b) v = uniform(random);

  const int set = jorv_serv_cpu_detect(), threads = jorv_serv_get_max_threads();
  std::printf("Kernels for %s on %d threads\n", sets[set], threads);

  double limit = 0;
  for (int round = 0; round < 5; ++round) limit = std::max(limit, arithmetic_limit(isa_of_set(set), threads));

  std::vector<double> factors = a, x = b;
  std::vector<int> pivots(n);
  int info = 0;
  double start = now();
  dgesv_(&n, &one, factors.data(), &n, pivots.data(), x.data(), &n, &info);
  tell("Linear system", n, 2.0 / 3 * n * n * n, now() - start, limit);
  const double ratio = residual(n, a, x, b);
  std::printf("  residual: %.3f (below 30 is right)\n", ratio);

  const double alpha = 1, beta = 0;
  dgemm_("N", "T", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta, product.data(), &n);
  start = now();
  dgemm_("N", "T", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta, product.data(), &n);
  tell("Matrix product", n, 2.0 * n * n * n, now() - start, limit);
  return info == 0 && ratio < 30 ? 0 : 1;
}
