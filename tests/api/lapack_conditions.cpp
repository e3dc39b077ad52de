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

// A pivot of 1e-100 takes x beyond all numbers in a few steps, one of 0 makes A singular.
TEST(Triangles, SolutionsAreScaledSoThatNothingOverflows) {
  for (const double pivot : {1.0, 1e-100, 1e-300, 0.0})
    for (const int n : {1, 4, 40})
      each_triangle(n, [&](const Triangle& plain, Kind kind) {
        Matrix a = matrix(n, kind);
        for (int i = 0; i < n; i += 2) a(i, i) *= pivot;
        const Triangle t(plain.storage, plain.uplo, plain.diag, a);
        for (const double size : {1.0, 1e305})
          for (const char trans : {'n', 'C'}) {
            SCOPED_TRACE(testing::Message() << "pivot " << pivot << ' ' << trans << " for " << size);
            Vector b(n), cnorm(n);
            for (int i = 0; i < n; ++i) b[i] = size * (i % 3 - 1.5);
            Vector x = b, same = b;
            double scale = 99, again = 99;
            EXPECT_EQ(t.scaled_solve(trans, 'N', x.data(), &scale, cnorm.data()), 0);
            EXPECT_EQ(t.scaled_solve(trans, 'Y', same.data(), &again, cnorm.data()), 0);
            EXPECT_EQ(same, x);
            EXPECT_EQ(again, scale);
            EXPECT_GT(largest(x), 0);
            EXPECT_LT(largest(x), INFINITY);
            const auto ax = product(trans == 'C', t.a, x);
            long double difference = 0;
            for (int i = 0; i < n; ++i) difference = std::max(difference, std::abs(ax[i] - scale * b[i]));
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
  std::barrier together(2);
  const auto estimate = [&](int which) {
    const Estimate alone(true, matrices[which], [] {});
    const Estimate beside(false, matrices[which], [&] { together.arrive_and_wait(); });
    together.arrive_and_drop();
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

struct Scales {
  int info = 99;
  Vector r, c;
  double rowcnd = 99, colcnd = 99, amax = 99;

  Scales(void (*routine)(), int m, int n, const Vector& a) : r(m, -1), c(n, -1) {
    call(routine, m, n, a, std::max(1, m), r, c, &rowcnd, &colcnd, &amax, &info);
  }
};

TEST(Dgeequ, BringsRowsAndColumnsNearOne) {
  const Vector a{4, 1, 2, 16};
  const Scales exact(dgeequ_, 2, 2, a);
  EXPECT_EQ(exact.info, 0);
  EXPECT_EQ(exact.r, (Vector{0.25, 0.0625}));
  EXPECT_EQ(exact.c, (Vector{1, 1}));
  EXPECT_EQ(exact.rowcnd, 0.25);
  EXPECT_EQ(exact.amax, 16);
  const Scales powers(dgeequb_, 2, 1, {10, -0.3});
  EXPECT_EQ(powers.r, (Vector{0.125, 2}));
  EXPECT_EQ(powers.c, (Vector{1}));
  EXPECT_EQ(powers.amax, 8);

  const Scales row(dgeequ_, 3, 2, {1, 2, 0, 3, 4, 0});
  EXPECT_EQ(row.info, 3);
  EXPECT_EQ(row.r, (Vector{3, 4, 0}));
  EXPECT_EQ(row.c, (Vector{-1, -1}));
  EXPECT_EQ(Scales(dgeequb_, 4, 2, {1, 2, 3, 4, 0, 0, 0, 0}).info, 6);
  const Scales empty(dgeequ_, 0, 2, {});
  EXPECT_EQ(empty.info, 0);
  EXPECT_EQ(empty.rowcnd, 1);
  EXPECT_EQ(empty.amax, 0);
}

TEST(Dlaqge, ScalesWhereItIsWorthIt) {
  struct Case {
    double rowcnd, colcnd, amax;
    char equed;
    double scaled;
  };
  for (const Case& c : {Case{0.1, 0.1, 1, 'N', 0x1p-900},
                        {0.5, 0.05, 1, 'C', 0x1p-300},
                        {0.05, 0.1, 1, 'R', 1},
                        {0.5, 0.5, 1e-300, 'R', 1},
                        {0.05, 0.05, 1, 'B', 0x1p600}}) {
    Vector a{0x1p-900};
    char equed = '?';
    call(dlaqge_, 1, 1, a, 1, Vector{0x1p900}, Vector{0x1p600}, c.rowcnd, c.colcnd, c.amax, &equed);
    EXPECT_EQ(equed, c.equed);
    EXPECT_EQ(a[0], c.scaled);
  }
}

struct Expert {
  Matrix a, af;
  std::vector<int> ipiv, iwork;
  char equed = 'N';
  Vector r, c, b, x, work;
  double rcond = 99;
  Bounds bounds;
  int info = 99;

  explicit Expert(const Matrix& a)
      : a(a), af(a.n), ipiv(a.n), iwork(a.n), r(a.n), c(a.n), b(right_side(a)), x(a.n, 99), work(4 * a.n) {}
  Expert& operator()(char fact, char trans) {
    const int n = a.n;
    call(dgesvx_, fact, trans, n, 1, a.data, n, af.data, n, ipiv, &equed, r, c, b, n, x, n, &rcond,
         &bounds.ferr, &bounds.berr, work, iwork, &info);
    return *this;
  }
};

TEST(Dgesvx, SolvesAndBoundsWhateverTheScale) {
  const char equed[]{'N', 'B', 'B', 'B', 'R', 'R'};
  for (const Kind kind : kinds)
    for (const char trans : {'N', 'T'})
      for (const char fact : {'N', 'E'}) {
        SCOPED_TRACE(std::string("kind ") + std::to_string(kind) + trans + fact);
        const Matrix a = matrix(50, kind);
        const Vector b = right_side(a);
        Expert expert(a);
        expert(fact, trans);
        EXPECT_EQ(expert.info, kind == BadlyScaled && fact == 'N' ? 51 : 0);
        EXPECT_EQ(expert.equed, fact == 'N' ? 'N' : equed[kind]);
        const auto exact = product(trans == 'T', inverse(a), b);
        long double error = 0, size = 0;
        for (int i = 0; i < a.n; ++i) {
          error = std::max(error, std::abs(expert.x[i] - exact[i]));
          size = std::max(size, std::abs(exact[i]));
        }
        EXPECT_GE(expert.bounds.ferr, error / size);
        if (kind != Tiny) EXPECT_LE(expert.bounds.berr, 51 * epsilon);

        const Vector x = std::exchange(expert.x, Vector(a.n));
        expert.b = b;
        expert('F', trans);
        EXPECT_EQ(expert.x, x);
      }
}

TEST(Dgesvx, TellsWhatIsWrongWithTheMatrix) {
  Matrix a = matrix(5, Random);
  for (int i = 0; i < 5; ++i) a(i, 2) = 0;
  Expert singular(a);
  singular('N', 'N');
  EXPECT_EQ(singular.info, 3);
  EXPECT_EQ(singular.rcond, 0);
  EXPECT_EQ(singular.x, Vector(5, 99));

  Expert scaled(matrix(5, Random));
  scaled.equed = 'R';
  EXPECT_EQ(scaled('F', 'N').info, -11);

  for (const double wrong : {nan, double(INFINITY)})
    for (const char fact : {'N', 'E'})
      for (int place = 0; place < 25; ++place) {
        Expert expert(matrix(5, Random));
        expert.a.data[place] = wrong;
        expert(fact, 'N');
        EXPECT_NE(expert.info, 0);
        if (std::isinf(wrong)) continue;
        EXPECT_FALSE(expert.rcond > 0);
        EXPECT_TRUE(std::isnan(expert.bounds.ferr)) << place;
        EXPECT_TRUE(std::isnan(expert.bounds.berr)) << place;
      }
}

TEST(Dgesc2, SolvesWithTheFactorsOfDgetc2) {
  for (const int n : {1, 2, 9})
    for (const double size : {1.0, 1e300})
      for (const Kind kind : {Random, Graded, NearlySingular}) {
        SCOPED_TRACE(testing::Message() << n << " kind " << kind << " for " << size);
        const Matrix a = matrix(n, kind);
        Vector b(n, size), factors = a.data;
        b[n / 2] /= 3;
        Vector x = b;
        std::vector<int> ipiv(n), jpiv(n);
        int info = 99;
        double scale = 99;
        call(dgetc2_, n, factors, n, ipiv, jpiv, &info);
        EXPECT_EQ(info, 0);
        call(dgesc2_, n, factors, n, x, ipiv, jpiv, &scale);
        EXPECT_EQ(scale < 1, size > 1);
        const auto ax = product(false, a, x);
        for (int i = 0; i < n; ++i)
          EXPECT_LE(std::abs(ax[i] - (long double)scale * b[i]),
                    30 * n * epsilon * norm('I', a) * largest(x));
      }
}

}  // namespace
