// Shows the library at work through its public names: a matrix product, a linear system, a symmetric
// eigenproblem and a singular value decomposition, each with its time and with how far the result is off.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

#include "../bench/limits.hpp"
#include "serv/sets.hpp"

extern "C" {
void dgemm_(const char* transa, const char* transb, const int* m, const int* n, const int* k,
            const double* alpha, const double* a, const int* lda, const double* b, const int* ldb,
            const double* beta, double* c, const int* ldc);
void dgesv_(const int* n, const int* nrhs, double* a, const int* lda, int* ipiv, double* b, const int* ldb,
            int* info);
void dsyevd_(const char* jobz, const char* uplo, const int* n, double* a, const int* lda, double* w,
             double* work, const int* lwork, int* iwork, const int* liwork, int* info);
void dgesdd_(const char* jobz, const int* m, const int* n, double* a, const int* lda, double* s, double* u,
             const int* ldu, double* vt, const int* ldvt, double* work, const int* lwork, int* iwork,
             int* info);
int jorv_serv_cpu_detect();
int jorv_serv_get_max_threads();
}

namespace {

using Numbers = std::vector<double>;  // a vector, or a square matrix by columns

// The generator is static with its default seed: successive calls continue one sequence, and a run
// of the program repeats the numbers of the last.
Numbers random_numbers(std::size_t count) {
  static std::mt19937_64 generator;
  std::uniform_real_distribution<double> uniform(-1, 1);
  Numbers all(count);
  for (double& x : all) x = uniform(generator);
  return all;
}

// A x or A' x, without the library.
Numbers times(const Numbers& a, const Numbers& x, bool transposed = false) {
  // The order comes from x, so a must hold n * n numbers. Sums in long double keep the rounding of
  // this check below that of the results it judges, where that type is wider than double.
  const std::size_t n = x.size();
  std::vector<long double> y(n);
  for (std::size_t j = 0; j < n; ++j)
    for (std::size_t i = 0; i < n; ++i)
      y[transposed ? j : i] += static_cast<long double>(a[i + j * n]) * x[transposed ? i : j];
  return {y.begin(), y.end()};
}

Numbers scaled(const Numbers& factors, Numbers x) {
  for (std::size_t i = 0; i < x.size(); ++i) x[i] *= factors[i];
  return x;
}

// For a matrix this is the Frobenius norm, which the callers use to scale their residuals.
double length(const Numbers& x) {
  double squares = 0;
  for (const double e : x) squares += e * e;
  return std::sqrt(squares);
}

// Tells the time, and the difference of two vectors as a multiple of what rounding alone may leave in a
// product of that size. True if it is small.
bool tell(const char* what, double seconds, Numbers got, const Numbers& wanted, double size) {
  const int n = int(got.size());
  for (int i = 0; i < n; ++i) got[i] -= wanted[i];
  // For n = 4000 and size 1 the unit is 4000 * 2^-53, some 4.4e-13, so a difference up to about
  // 1.3e-11 passes. A NaN in the result fails, since it compares as not below 30.
  const double residual = length(got) / (n * size * 0x1p-53);
  std::printf("%-29s order %d  %6.3f s   residual %.5f", what, n, seconds, residual);
  return residual < 30;
}

void tell_speed(double flops, double seconds, double limit) {
  std::printf("   %.0f GFLOP/s, %.0f %% of what all cores did on registers alone\n", flops / seconds / 1e9,
              100 * flops / seconds / limit);
}

bool product(int n, double limit) {
  const Numbers a = random_numbers(std::size_t(n) * n), x = random_numbers(n);
  Numbers c(a.size());
  const double alpha = 1, beta = 0, start = now();
  // Computes C = A A', with a as both factors. The check compares C x with A (A' x), which takes a
  // few products of n^2 steps instead of a second one of n^3.
  dgemm_("N", "T", &n, &n, &n, &alpha, a.data(), &n, a.data(), &n, &beta, c.data(), &n);
  const double seconds = now() - start;
  const bool right =
      tell("Matrix product", seconds, times(c, x), times(a, times(a, x, true)), length(c) * length(x));
  tell_speed(2.0 * n * n * n, seconds, limit);
  return right;
}

bool linear_system(int n, double limit) {
  const Numbers a = random_numbers(std::size_t(n) * n), b = random_numbers(n);
  // dgesv overwrites the matrix with its factors and the right-hand side with the solution, so it
  // works on copies and the originals remain for the check.
  Numbers factors = a, x = b;
  std::vector<int> pivots(n);
  int one = 1, info;
  const double start = now();
  dgesv_(&n, &one, factors.data(), &n, pivots.data(), x.data(), &n, &info);
  const double seconds = now() - start;
  const bool right = tell("Linear system", seconds, times(a, x), b, length(a) * length(x));
  // Starting with 2.0 / 3 keeps the product in double: 4000 cubed is 6.4e10, too much for an int.
  tell_speed(2.0 / 3 * n * n * n, seconds, limit);
  return right && info == 0;
}

// A = Z diag(w) Z'. A first call with lengths of -1 asks how long the work areas should be.
bool eigenproblem(int n) {
  Numbers a = random_numbers(std::size_t(n) * n), x = random_numbers(n), w(n), work(1);
  // Mirrors the lower triangle into the upper. dsyevd reads the lower one alone, but times goes
  // through the full matrix.
  for (std::size_t j = 0; j < w.size(); ++j)
    for (std::size_t i = 0; i < j; ++i) a[i + j * n] = a[j + i * n];
  Numbers z = a;
  std::vector<int> iwork(1);
  int lwork = -1, liwork = -1, info;
  dsyevd_("V", "L", &n, z.data(), &n, w.data(), work.data(), &lwork, iwork.data(), &liwork, &info);
  // The query leaves the lengths in the first elements of both work areas. They must be read and
  // the areas resized before the timed call, which otherwise would be another query.
  work.resize(lwork = int(work[0])), iwork.resize(liwork = iwork[0]);
  const double start = now();
  dsyevd_("V", "L", &n, z.data(), &n, w.data(), work.data(), &lwork, iwork.data(), &liwork, &info);
  const double seconds = now() - start;
  const bool right = tell("Symmetric eigenproblem", seconds, times(z, scaled(w, times(z, x, true))),
                          times(a, x), length(a) * length(x));
  std::puts("   all values and vectors");
  return right && info == 0;
}

// A = U diag(s) V'.
bool singular_values(int n) {
  const Numbers a = random_numbers(std::size_t(n) * n), x = random_numbers(n);
  Numbers destroyed = a, u(a.size()), vt(a.size()), s(n), work(1);
  // dgesdd has no query for its integer work space; it needs 8 n, here 16,000 for n = 2000.
  std::vector<int> iwork(8 * n);
  int lwork = -1, info;
  // Captures by reference and fetches the pointers when it runs, so the second call sees the new
  // lwork and the buffer that resize may have moved.
  const auto call = [&] {
    dgesdd_("A", &n, &n, destroyed.data(), &n, s.data(), u.data(), &n, vt.data(), &n, work.data(), &lwork,
            iwork.data(), &info);
  };
  call();
  work.resize(lwork = int(work[0]));
  const double start = now();
  call();
  const double seconds = now() - start;
  // Applies V', then s, then U to x, and so checks all three factors at once without forming their
  // product.
  const bool right = tell("Singular value decomposition", seconds, times(u, scaled(s, times(vt, x))),
                          times(a, x), length(a) * length(x));
  std::puts("   all values and vectors");
  return right && info == 0;
}

}  // namespace

int main() {
// Makes a list of the sets' names as strings; the detected number indexes it, so both must keep
// the same order.
#define NAME(set) #set,
  constexpr const char* sets[] { PROCESSOR_SETS(NAME) };
  const int set = jorv_serv_cpu_detect(), threads = jorv_serv_get_max_threads();
  std::printf("Kernel set %s on %d threads. A residual below 30 is right.\n", sets[set], threads);

  double limit = 0;
  // Takes the best of five rounds, since a disturbance can only lower the measured rate.
  for (int round = 0; round < 5; ++round) limit = std::max(limit, arithmetic_limit(isa_of_set(set), threads));

  // The list runs all four in this order even if one fails, where a chain of && would stop at the
  // first failure.
  const bool right[]{product(4000, limit), linear_system(4000, limit), eigenproblem(2000),
                     singular_values(2000)};
  return std::ranges::count(right, false) == 0 ? 0 : 1;
}
