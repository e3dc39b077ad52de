// LU factorization, and solutions with the factors.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "support/fortran.hpp"

extern "C" {
void dgetrf_(), dgetrs_(), dlaswp_();
void jorv_serv_set_num_threads(int);
}

namespace {

using fortran::call;
using Vector = std::vector<double>;
constexpr long double epsilon = 0x1p-53L;

struct Matrix {
  int m, n, ld;
  Vector data;

  Matrix(int m, int n) : m(m), n(n), ld(m + 3), data(std::size_t(ld) * n) {}
  double& operator()(int i, int j) { return data[i + std::size_t(ld) * j]; }
  double operator()(int i, int j) const { return data[i + std::size_t(ld) * j]; }
  double largest(int j) const {
    double x = 0;
    for (int i = 0; i < m; ++i) x = std::max(x, std::abs((*this)(i, j)));
    return x;
  }
};

enum Kind { Random, Graded, NearlySingular, BadlyScaled };
constexpr Kind kinds[]{Random, Graded, NearlySingular, BadlyScaled};

Matrix matrix(int m, int n, Kind kind = Random) {
  std::mt19937 generator(m + 7 * n + kind);
  std::uniform_real_distribution<double> entry(-1, 1);
  Matrix a(m, n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i < m; ++i) {
      a(i, j) = entry(generator);
      if (kind == Graded) a(i, j) *= std::exp2(-60.0 * (i + j) / (m + n));
      if (kind == NearlySingular && j > 0 && j == n / 2)
        a(i, j) = a(i, j - 1) * (1 + 0x1p-50 * entry(generator));
      if (kind == BadlyScaled) a(i, j) *= std::exp2(j % 3 * 300 - 300);
    }
  return a;
}

struct Factors {
  Matrix lu;
  std::vector<int> ipiv;
  int info = 99;

  explicit Factors(const Matrix& a) : lu(a), ipiv(std::min(a.m, a.n) + 1, -5) {
    call(dgetrf_, a.m, a.n, lu.data, lu.ld, ipiv, &info);
  }
};

// How far P A x and L U x are apart in units of the rounding error, for an x of random signs that gives all
// columns the same weight.
double residual(const Matrix& a, const Factors& f) {
  const int steps = std::min(a.m, a.n);
  std::mt19937 generator(5);
  std::vector<long double> x(a.n), ax(a.m), ux(steps), lux(a.m);
  for (int j = 0; j < a.n; ++j) {
    const double largest = a.largest(j);
    x[j] = largest == 0 ? 0 : (generator() % 2 ? 1 : -1) / (long double)(largest);
    for (int i = 0; i < a.m; ++i) ax[i] += a(i, j) * x[j];
    for (int i = 0; i <= std::min(j, steps - 1); ++i) ux[i] += f.lu(i, j) * x[j];
  }
  for (int j = 0; j < steps; ++j) {
    if (f.ipiv[j] < j + 1 || f.ipiv[j] > a.m) return INFINITY;
    std::swap(ax[j], ax[f.ipiv[j] - 1]);
    lux[j] += ux[j];
    for (int i = j + 1; i < a.m; ++i) {
      if (!(std::abs(f.lu(i, j)) <= 1)) return INFINITY;
      lux[i] += f.lu(i, j) * ux[j];
    }
  }
  long double worst = 0;
  for (int i = 0; i < a.m; ++i) worst = std::max(worst, std::abs(ax[i] - lux[i]));
  return double(worst / (std::max(a.m, a.n) * epsilon));
}

TEST(Dgetrf, FactorsAreExactToRounding) {
  for (const auto [m, n] :
       {std::pair(1, 1), {1, 5}, {5, 1}, {10, 10}, {65, 64}, {130, 131}, {40, 300}, {300, 40}, {400, 400}})
    for (const Kind kind : kinds)
      for (const int threads : {1, 4}) {
        SCOPED_TRACE(std::to_string(m) + " x " + std::to_string(n) + ", kind " + std::to_string(kind));
        jorv_serv_set_num_threads(threads);
        const Matrix a = matrix(m, n, kind);
        const Factors f(a);
        EXPECT_EQ(f.info, 0);
        EXPECT_LT(residual(a, f), 30);
        EXPECT_EQ(f.ipiv.back(), -5);
      }
}

TEST(Dgetrs, SolvesBothWays) {
  for (const int n : {1, 2, 200})
    for (const int nrhs : {1, 2, 150})
      for (const char trans : {'n', 'T', 'c'}) {
        SCOPED_TRACE(std::string(1, trans) + std::to_string(n) + " for " + std::to_string(nrhs));
        const Matrix a = matrix(n, n), b = matrix(n, nrhs);
        const Factors f(a);
        Matrix x = b;
        int info = 99;
        call(dgetrs_, trans, n, nrhs, f.lu.data, f.lu.ld, f.ipiv, x.data, x.ld, &info);
        EXPECT_EQ(info, 0);
        for (int k = 0; k < nrhs; ++k) {
          long double worst = 0;
          for (int i = 0; i < n; ++i) {
            long double r = b(i, k);
            for (int j = 0; j < n; ++j) r -= (long double)(trans == 'n' ? a(i, j) : a(j, i)) * x(j, k);
            worst = std::max(worst, std::abs(r));
          }
          EXPECT_LT(worst / (n * epsilon * n * x.largest(k)), 30);
        }
      }
}

// Rows 1 to 4 of a column hold their numbers; what a pivot sequence makes of them.
TEST(Dlaswp, TakesThePivotsByTheirIncrement) {
  struct Case {
    int k1, k2, incx;
    std::vector<int> ipiv;
    Vector rows;
  };
  const Case cases[]{{1, 3, 1, {2, 3, 4}, {2, 3, 4, 1}},
                     {1, 3, -1, {2, 3, 4}, {4, 1, 2, 3}},
                     {1, 3, 2, {2, 0, 3, 0, 4}, {2, 3, 4, 1}},
                     {2, 3, -2, {0, 0, 3, 0, 4}, {1, 4, 2, 3}},
                     {2, 3, 2, {0, 4, 0, 4}, {1, 4, 2, 3}},
                     {3, 2, 1, {}, {1, 2, 3, 4}},
                     {1, 3, 0, {}, {1, 2, 3, 4}}};
  for (const Case& c : cases)
    for (const int n : {1, 3, 200}) {
      SCOPED_TRACE(std::to_string(c.k1) + ".." + std::to_string(c.k2) + " by " + std::to_string(c.incx));
      Vector a, wanted;
      for (int j = 0; j < n; ++j) {
        a.insert(a.end(), {1, 2, 3, 4});
        wanted.insert(wanted.end(), c.rows.begin(), c.rows.end());
      }
      jorv_serv_set_num_threads(3);
      call(dlaswp_, n, a, 4, c.k1, c.k2, c.ipiv, c.incx);
      EXPECT_EQ(a, wanted);
    }
}

}  // namespace
