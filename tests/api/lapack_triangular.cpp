// Solutions and inverses with triangular matrices.
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "support/data.hpp"
#include "support/fortran.hpp"

extern "C" {
void dtrtrs_(), dtrtri_(), dtrti2_(), dtptri_();
}

namespace {

using fortran::call;
using Vector = std::vector<double>;
constexpr double epsilon = 0x1p-53;

// A well conditioned triangle; what lies outside it, or on the diagonal where that counts as 1, is NaN.
struct Triangle {
  int n;
  char uplo, diag;
  Vector a;

  Triangle(int n, char uplo, char diag) : n(n), uplo(uplo), diag(diag), a(integers(n * n)) {
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i) {
        double& x = a[i + j * n];
        if (i == j) x = diag == 'U' ? NAN : 2 + (j % 3);
        else x = (uplo == 'U') == (i < j) ? x / (8 * n) : NAN;
      }
  }
  static double value(const Vector& a, int n, char uplo, char diag, int i, int j) {
    if (i == j) return diag == 'U' ? 1 : a[i + j * n];
    return (uplo == 'U') == (i < j) ? a[i + j * n] : 0;
  }
  double operator()(int i, int j) const { return value(a, n, uplo, diag, i, j); }
  // The largest entry of T x - I, for an x of the same form.
  double error_of_inverse(const Vector& x) const {
    double worst = 0;
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i) {
        double r = i == j ? -1 : 0;
        for (int k = 0; k < n; ++k) r += (*this)(i, k) * value(x, n, uplo, diag, k, j);
        worst = std::isnan(r) ? INFINITY : std::max(worst, std::abs(r));
      }
    return worst;
  }
};

template <class Test>
void each_triangle(Test test) {
  for (const int n : {1, 2, 64, 150})
    for (const char uplo : {'U', 'L'})
      for (const char diag : {'N', 'U'}) {
        SCOPED_TRACE(std::to_string(n) + uplo + diag);
        test(Triangle(n, uplo, diag));
      }
}

TEST(Triangular, InversesInPlace) {
  each_triangle([](const Triangle& t) {
    const int n = t.n;
    for (void (*routine)() : {dtrtri_, dtrti2_}) {
      Vector x = t.a;
      int info = 99;
      call(routine, t.uplo, t.diag, n, x, n, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LT(t.error_of_inverse(x), 30 * n * epsilon);
      for (int i = 0; i < n * n; ++i) EXPECT_EQ(std::isnan(t.a[i]), std::isnan(x[i]));
    }
    Vector packed, x(n * n, NAN);
    const auto each_stored = [&](auto f) {
      for (int j = 0; j < n; ++j)
        for (int i = t.uplo == 'U' ? 0 : j; i <= (t.uplo == 'U' ? j : n - 1); ++i) f(i + j * n);
    };
    each_stored([&](int at) { packed.push_back(t.a[at]); });
    int info = 99;
    call(dtptri_, t.uplo, t.diag, n, packed, &info);
    EXPECT_EQ(info, 0);
    each_stored([&, next = packed.begin()](int at) mutable { x[at] = *next++; });
    EXPECT_LT(t.error_of_inverse(x), 30 * n * epsilon);
  });
}

TEST(Triangular, SolvesBothWays) {
  each_triangle([](const Triangle& t) {
    for (const char trans : {'N', 't', 'C'}) {
      const int n = t.n, nrhs = 3;
      const Vector b = integers(n * nrhs);
      Vector x = b;
      int info = 99;
      call(dtrtrs_, t.uplo, trans, t.diag, n, nrhs, t.a, n, x, n, &info);
      EXPECT_EQ(info, 0);
      for (int k = 0; k < nrhs; ++k)
        for (int i = 0; i < n; ++i) {
          double r = b[i + k * n];
          for (int j = 0; j < n; ++j) r -= (trans == 'N' ? t(i, j) : t(j, i)) * x[j + k * n];
          EXPECT_LT(std::abs(r), 30 * 8 * n * epsilon);
        }
    }
  });
}

TEST(Triangular, AZeroOnTheDiagonalChangesNothing) {
  Triangle t(5, 'U', 'N');
  t.a[2 + 2 * 5] = -0.0;
  t.a[0] = t.a[4 + 4 * 5] = 0;
  t.a[0] = NAN;  // is no zero
  Vector x = t.a, b{1, 2, 3, 4, 5}, solved = b;
  int info = 99;
  call(dtrtri_, 'U', 'N', 5, x, 5, &info);
  EXPECT_EQ(info, 3);
  EXPECT_EQ(x[5], t.a[5]);
  info = 99;
  call(dtrtrs_, 'U', 'N', 'N', 5, 1, x, 5, solved, 5, &info);
  EXPECT_EQ(info, 3);
  EXPECT_EQ(solved, b);
  Vector packed{1, 2, 0};
  call(dtptri_, 'U', 'N', 2, packed, &info);
  EXPECT_EQ(info, 2);
  EXPECT_EQ(packed, (Vector{1, 2, 0}));
}

}  // namespace
