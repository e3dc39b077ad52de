// Condition estimates, error bounds, equilibration and the drivers with them, against inverses that the tests
// find themselves in long double.
#include <gtest/gtest.h>

#include <barrier>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "support/fortran.hpp"

extern "C" {
void dgetrf_(), dgecon_(), dgerfs_(), dgesvx_(), dgeequ_(), dgeequb_(), dlaqge_(), dgetc2_(), dgesc2_();
void dtrcon_(), dtpcon_(), dtbcon_(), dtrrfs_(), dtprfs_(), dtbrfs_(), dlatrs_(), dlatps_(), dlatbs_();
void dlacon_(), dlacn2_(), drscl_(), dtrtrs_();
}

namespace {

using fortran::call;
using Vector = std::vector<double>;
constexpr long double epsilon = 0x1p-53L;
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

template <class T>
struct Square {
  int n;
  std::vector<T> data;
  explicit Square(int n) : n(n), data(std::size_t(n) * n) {}
  T& operator()(int i, int j) { return data[i + std::size_t(n) * j]; }
  T operator()(int i, int j) const { return data[i + std::size_t(n) * j]; }
};
using Matrix = Square<double>;
using Exact = Square<long double>;

enum Kind { Random, Graded, NearlySingular, BadlyScaled, Huge, Tiny };
constexpr Kind kinds[]{Random, Graded, NearlySingular, BadlyScaled, Huge, Tiny};

// Well conditioned, but for what `kind` does to it.
Matrix matrix(int n, Kind kind) {
  std::mt19937 generator(n + kind);
  std::uniform_real_distribution<double> entry(-1, 1);
  Matrix a(n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i < n; ++i) {
      a(i, j) = entry(generator) / std::sqrt(n) + (i == j ? 2 : 0);
      if (kind == Graded) a(i, j) *= std::exp2(-20.0 * (i + j) / n);
      if (kind == NearlySingular && j == n / 2) a(i, j) *= i == j ? 1e-12 : i < j;
      if (kind == BadlyScaled) a(i, j) *= std::exp2(j % 3 * 300 - 300);
      if (kind == Huge) a(i, j) *= 1e300;
      if (kind == Tiny) a(i, j) *= 1e-300;
    }
  return a;
}

// By Gauss-Jordan elimination with row interchanges.
Exact inverse(const Matrix& matrix) {
  const int n = matrix.n;
  Exact a(n), x(n);
  a.data.assign(matrix.data.begin(), matrix.data.end());
  for (int i = 0; i < n; ++i) x(i, i) = 1;
  for (int k = 0; k < n; ++k) {
    int pivot = k;
    for (int i = k; i < n; ++i)
      if (std::abs(a(i, k)) > std::abs(a(pivot, k))) pivot = i;
    const long double value = a(pivot, k);
    for (int j = 0; j < n; ++j) {
      std::swap(a(k, j), a(pivot, j));
      std::swap(x(k, j), x(pivot, j));
      a(k, j) /= value;
      x(k, j) /= value;
    }
    for (int i = 0; i < n; ++i) {
      const long double factor = a(i, k);
      if (i == k || factor == 0) continue;
      for (int j = 0; j < n; ++j) {
        a(i, j) -= factor * a(k, j);
        x(i, j) -= factor * x(k, j);
      }
    }
  }
  return x;
}

template <class T>
long double norm(char kind, const Square<T>& a) {
  long double largest = 0;
  for (int k = 0; k < a.n; ++k) {
    long double sum = 0;
    for (int l = 0; l < a.n; ++l) sum += std::abs(kind == 'I' ? a(k, l) : a(l, k));
    largest = std::max(largest, sum);
  }
  return largest;
}

template <class T>
std::vector<long double> product(bool transposed, const Square<T>& a, const Vector& x) {
  std::vector<long double> y(a.n);
  for (int i = 0; i < a.n; ++i)
    for (int j = 0; j < a.n; ++j) y[i] += (long double)(transposed ? a(j, i) : a(i, j)) * x[j];
  return y;
}

Vector right_side(const Matrix& a) {
  std::mt19937 generator(a.n);
  std::uniform_real_distribution<double> entry(-1, 1);
  Vector b(a.n);
  for (double& e : b) e = entry(generator) * double(norm('1', a));
  return b;
}

double largest(const Vector& x) {
  double most = 0;
  for (const double e : x) most = std::max(most, std::abs(e));
  return most;
}

void expect_reciprocal_condition(double rcond, char kind, const Matrix& a, const Exact& inverse) {
  const long double exact = 1 / (norm(kind, a) * norm(kind, inverse));
  EXPECT_GT(rcond / exact, 0.99);
  EXPECT_LT(rcond / exact, 10);
}

struct Bounds {
  double ferr = 99, berr = 99;
};

// The error bound is no smaller than the error, and not much larger than the condition of A makes it.
void expect_bounds(Bounds bounds, const Vector& x, bool transposed, const Vector& b, const Matrix& a,
                   const Exact& inverse) {
  const auto exact = product(transposed, inverse, b);
  long double error = 0;
  for (int i = 0; i < a.n; ++i) error = std::max(error, std::abs(x[i] - exact[i]));
  EXPECT_GE(bounds.ferr, error / largest(x));
  if (largest(a.data) < 1e-290) return;  // there both allow for underflow
  EXPECT_LE(bounds.berr, (a.n + 1) * epsilon);
  const char kind = transposed ? '1' : 'I';
  EXPECT_LE(bounds.ferr, 5 * (a.n + 1) * epsilon * norm(kind, a) * norm(kind, inverse));
}

struct Factors {
  Matrix lu;
  std::vector<int> ipiv;
  explicit Factors(const Matrix& a) : lu(a), ipiv(a.n) {
    int info = 99;
    call(dgetrf_, a.n, a.n, lu.data, a.n, ipiv, &info);
  }
};

TEST(Dgecon, IsNearTheTrueCondition) {
  for (const int n : {1, 2, 60})
    for (const Kind kind : kinds) {
      const Matrix a = matrix(n, kind);
      const Exact exact = inverse(a);
      const Factors factors(a);
      for (const char norm_kind : {'1', 'o', 'I'}) {
        SCOPED_TRACE(std::to_string(n) + " kind " + std::to_string(kind) + " norm " + norm_kind);
        Vector work(4 * n);
        std::vector<int> iwork(n);
        double rcond = 99;
        int info = 99;
        call(dgecon_, norm_kind, n, factors.lu.data, n, double(norm(norm_kind, a)), &rcond, work, iwork,
             &info);
        EXPECT_EQ(info, 0);
        expect_reciprocal_condition(rcond, norm_kind, a, exact);
      }
    }
}

// One wrong digit in the solution that it gets must go, and the bound must hold for what remains.
TEST(Dgerfs, ImprovesAndBounds) {
  for (const int n : {1, 2, 60})
    for (const Kind kind : kinds) {
      const Matrix a = matrix(n, kind);
      const Exact exact = inverse(a);
      const Factors factors(a);
      for (const char trans : {'N', 't'}) {
        SCOPED_TRACE(std::to_string(n) + " kind " + std::to_string(kind) + " trans " + trans);
        const Vector b = right_side(a);
        Vector x;
        for (const long double e : product(trans == 't', exact, b)) x.push_back(double(e * (1 + 1e-9L)));
        Vector work(3 * n);
        std::vector<int> iwork(n);
        Bounds bounds;
        int info = 99;
        call(dgerfs_, trans, n, 1, a.data, n, factors.lu.data, n, factors.ipiv, b, n, x, n, &bounds.ferr,
             &bounds.berr, work, iwork, &info);
        EXPECT_EQ(info, 0);
        expect_bounds(bounds, x, trans == 't', b, a, exact);
      }
    }
}

// A triangle in one of its three storage schemes.
struct Triangle {
  enum Storage { Full, Packed, Band } storage;
  char uplo, diag;
  Matrix a;  // with what a unit diagonal means
  int kd = 3;
  Vector stored{};

  Triangle(Storage storage, char uplo, char diag, const Matrix& full)
      : storage(storage), uplo(uplo), diag(diag), a(full) {
    const int n = a.n;
    stored.assign(storage == Band ? (kd + 1) * n : storage == Full ? n * n : n * (n + 1) / 2, nan);
    int next = 0;
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i) {
        const int below = uplo == 'L' ? i - j : j - i;
        if (below < 0 || (storage == Band && below > kd)) {
          a(i, j) = 0;
          continue;
        }
        const int place = storage == Packed ? next++
                          : storage == Full ? i + n * j
                                            : (uplo == 'L' ? i - j : kd + i - j) + (kd + 1) * j;
        if (below == 0 && diag == 'U') a(i, j) = 1;
        else stored[place] = a(i, j);
      }
  }

  template <class... Rest>
  int scaled_solve(char trans, char normin, Rest... rest) const {
    int info = 99;
    if (storage == Full) call(dlatrs_, uplo, trans, diag, normin, a.n, stored, a.n, rest..., &info);
    if (storage == Packed) call(dlatps_, uplo, trans, diag, normin, a.n, stored, rest..., &info);
    if (storage == Band) call(dlatbs_, uplo, trans, diag, normin, a.n, kd, stored, kd + 1, rest..., &info);
    return info;
  }
  double rcond(char norm) const {
    Vector work(3 * a.n);
    std::vector<int> iwork(a.n);
    double rcond = 99;
    int info = 99;
    const auto run = [&](auto routine, const auto&... matrix) {
      call(routine, norm, uplo, diag, a.n, matrix..., &rcond, work, iwork, &info);
    };
    if (storage == Full) run(dtrcon_, stored, a.n);
    if (storage == Packed) run(dtpcon_, stored);
    if (storage == Band) run(dtbcon_, kd, stored, kd + 1);
    EXPECT_EQ(info, 0);
    return rcond;
  }
  Bounds bounds(char trans, const Vector& b, const Vector& x) const {
    Vector work(3 * a.n);
    std::vector<int> iwork(a.n);
    Bounds bounds;
    int info = 99;
    const auto run = [&](auto routine, const auto&... matrix) {
      call(routine, uplo, trans, diag, a.n, matrix..., b, a.n, x, a.n, &bounds.ferr, &bounds.berr, work,
           iwork, &info);
    };
    if (storage == Full) run(dtrrfs_, 1, stored, a.n);
    if (storage == Packed) run(dtprfs_, 1, stored);
    if (storage == Band) run(dtbrfs_, kd, 1, stored, kd + 1);
    EXPECT_EQ(info, 0);
    return bounds;
  }
};

void each_triangle(int n, const std::function<void(const Triangle&, Kind)>& test) {
  for (const Kind kind : kinds)
    for (const auto storage : {Triangle::Full, Triangle::Packed, Triangle::Band})
      for (const char uplo : {'U', 'L'})
        for (const char diag : {'N', 'U'}) {
          if (diag == 'U' && (kind == Huge || kind == BadlyScaled)) continue;  // beyond all numbers
          SCOPED_TRACE(std::to_string(n) + " kind " + std::to_string(kind) + " storage " +
                       std::to_string(storage) + uplo + diag);
          test({storage, uplo, diag, matrix(n, kind)}, kind);
        }
}

TEST(Triangles, ConditionAndBoundsAreNearTheTruth) {
  for (const int n : {1, 2, 40})
    each_triangle(n, [&](const Triangle& t, Kind) {
      const Exact exact = inverse(t.a);
      for (const char kind : {'1', 'i'})
        expect_reciprocal_condition(t.rcond(kind), char(std::toupper(kind)), t.a, exact);
      const Vector b = right_side(t.a);
      for (const char trans : {'N', 'T'}) {
        Vector x = b, cnorm(n);
        double scale = 99;
        EXPECT_EQ(t.scaled_solve(trans, 'N', x.data(), &scale, cnorm.data()), 0);
        for (double& e : x) e /= scale;
        expect_bounds(t.bounds(trans, b, x), x, trans == 'T', b, t.a, exact);
      }
    });
}

}  // namespace
