// Condition estimates, error bounds and scaled solutions, against inverses in long double.
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "support/fortran.hpp"
#include "support/lapack_matrices.hpp"

extern "C" {
void dgetrf_(), dgecon_(), dgerfs_();
void dtrcon_(), dtpcon_(), dtbcon_(), dtrrfs_(), dtprfs_(), dtbrfs_(), dlatrs_(), dlatps_(), dlatbs_();
void dlacon_(), dlacn2_(), drscl_();
}

namespace {

using fortran::call;
using namespace matrices;
using matrices::nan;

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
  if (largest(a.entries) < 1e-290) return;  // there both allow for underflow
  EXPECT_LE(bounds.berr, (a.n + 1) * epsilon);
  const char kind = transposed ? '1' : 'I';
  EXPECT_LE(bounds.ferr, 5 * (a.n + 1) * epsilon * norm(kind, a) * norm(kind, inverse));
}

struct Factors {
  Matrix lu;
  std::vector<int> ipiv;
  explicit Factors(const Matrix& a) : lu(a), ipiv(a.n) {
    int info = 99;
    call(dgetrf_, a.n, a.n, lu.entries, a.n, ipiv, &info);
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
        call(dgecon_, norm_kind, n, factors.lu.entries, n, double(norm(norm_kind, a)), &rcond, work, iwork,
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
        call(dgerfs_, trans, n, 1, a.entries, n, factors.lu.entries, n, factors.ipiv, b, n, x, n,
             &bounds.ferr, &bounds.berr, work, iwork, &info);
        EXPECT_EQ(info, 0);
        expect_bounds(bounds, x, trans == 't', b, a, exact);
      }
    }
}

// What is asked of a triangle, by the routine for its storage.
struct Asked : Triangle {
  using Triangle::Triangle;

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

void each_triangle(int n, const std::function<void(const Asked&, Kind)>& test) {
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
    each_triangle(n, [&](const Asked& t, Kind) {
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

// Neither the inverse nor the reciprocal of the norm is a number.
TEST(Triangles, OfSubnormalNumbersCountAsSingular) {
  Matrix a = matrix(4, Random);
  for (double& entry : a.entries) entry *= 0x1p-1040;
  for (const auto storage : {Triangle::Full, Triangle::Packed, Triangle::Band})
    EXPECT_EQ(Asked(storage, 'U', 'N', a).rcond('1'), 0);
}

// A pivot of 1e-100 takes x beyond all numbers in a few steps, one of 0 makes A singular.
TEST(Triangles, SolutionsAreScaledSoThatNothingOverflows) {
  for (const double pivot : {1.0, 1e-100, 1e-300, 0.0})
    for (const int n : {1, 4, 40})
      each_triangle(n, [&](const Asked& plain, Kind kind) {
        Matrix a = matrix(n, kind);
        for (int i = 0; i < n; i += 2) a(i, i) *= pivot;
        const Asked t(plain.storage, plain.uplo, plain.diag, a);
        for (const double size : {1.0, 1e305})
          for (const char trans : {'n', 'C'}) {
            SCOPED_TRACE(testing::Message() << "pivot " << pivot << ' ' << trans << " for " << size);
            Vector b(n), cnorm(n);
            for (int i = 0; i < n; ++i) b[i] = size * (i % 3 - 1.5);
            Vector x = b;
            double scale = 99, again = 99;
            EXPECT_EQ(t.scaled_solve(trans, 'N', x.data(), &scale, cnorm.data()), 0);
            const Vector first = x;
            std::copy(b.begin(), b.end(), x.begin());  // some kernels round by the address
            EXPECT_EQ(t.scaled_solve(trans, 'Y', x.data(), &again, cnorm.data()), 0);
            if (kind != Huge) {  // there the norms are scaled down and up again, which rounds them
              EXPECT_EQ(x, first);
              EXPECT_EQ(again, scale);
            }
            EXPECT_GT(largest(x), 0);
            EXPECT_LT(largest(x), INFINITY);
            const auto ax = product(trans == 'C', t.a, x);
            long double difference = 0;
            for (int i = 0; i < n; ++i) difference = std::max(difference, std::abs(ax[i] - again * b[i]));
            const long double size_of_a = std::max(norm('I', t.a), norm('1', t.a));
            // The scale may have few digits left.
            EXPECT_LE(difference,
                      30 * n * epsilon * (size_of_a * largest(x) + (long double)scale * largest(b)) +
                          n * 0x1p-1074L * largest(b));
          }
      });
}

// What dlacn2 and dlacon find for a matrix; `step` does something before each call.
struct Estimate {
  Vector v;
  double norm = 0;
  int products = 0;

  template <class Step>
  Estimate(bool with_state, const Matrix& a, Step step) : v(a.n) {
    Vector x(a.n);
    std::vector<int> isgn(a.n), isave(3);
    int kase = 0;
    for (;;) {
      step();
      if (with_state) call(dlacn2_, a.n, v, x, isgn, &norm, &kase, isave);
      else call(dlacon_, a.n, v, x, isgn, &norm, &kase);
      if (kase == 0) return;
      const auto y = product(kase == 2, a, x);
      x.assign(y.begin(), y.end());
      ++products;
    }
  }
};

TEST(Dlacn2, FindsTheNorm) {
  Matrix identity(3), hidden = matrix(5, Random);
  for (int i = 0; i < 3; ++i) identity(i, i) = 1;
  const Estimate one(true, identity, [] {});
  EXPECT_EQ(one.norm, 1);
  EXPECT_EQ(one.v, (Vector{1, 0, 0}));
  EXPECT_EQ(one.products, 4);
  hidden(4, 4) = nan;
  EXPECT_TRUE(std::isnan(Estimate(true, hidden, [] {}).norm));
}

TEST(Dlacon, KeepsTheEstimatesOfTwoThreadsApart) {
  const Matrix matrices[]{matrix(20, Random), matrix(35, Graded)};
  std::atomic<int> steps[2]{};  // not a std::barrier: mingw's hangs now and then
  const auto estimate = [&](int which) {
    const Estimate alone(true, matrices[which], [] {});
    const Estimate beside(false, matrices[which], [&] {
      for (const int own = ++steps[which]; steps[1 - which] < own;) std::this_thread::yield();
    });
    steps[which] = INT32_MAX;
    EXPECT_EQ(beside.norm, alone.norm);
    EXPECT_EQ(beside.v, alone.v);
  };
  std::thread other(estimate, 1);
  estimate(0);
  other.join();
}

TEST(Drscl, DividesInSafeSteps) {
  struct Case {
    double x, by, result;
  };
  for (const Case& c : {Case{3, 4, 0.75},
                        {0x1p-100, 0x1p-1030, 0x1p930},
                        {0x1p10, 0x1p1023, 0x1p-1013},
                        {1, INFINITY, 0},
                        {1, 0, INFINITY}}) {
    Vector x{c.x, 7, c.x, 7};
    call(drscl_, 2, c.by, x, 2);
    EXPECT_EQ(x, (Vector{c.result, 7, c.result, 7}));
  }
}

}  // namespace
