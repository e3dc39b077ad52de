// The expert drivers of symmetric, band and tridiagonal systems, with the estimates and scalings behind them.
#include <gtest/gtest.h>

#include "support/fortran.hpp"
#include "support/lapack_matrices.hpp"
#include "support/stored.hpp"

extern "C" void dposvx_(), dppsvx_(), dpbsvx_(), dptsvx_(), dsysvx_(), dspsvx_(), dgbsvx_(), dgtsvx_(),
    dgtcon_(), dgbcon_(), dsycon_(), dptcon_(), dpoequ_(), dpoequb_(), dlaqsy_(), dgbequ_(), dgbequb_(),
    dgeequ_(), dgeequb_();

namespace {

using namespace dense;
using namespace stored;
using fortran::call;
using Vector = std::vector<double>;
using Integers = std::vector<int>;

constexpr int n = 40, nrhs = 2;

// By its first two letters, and the triangle or the transposition.
struct Driver {
  std::string name;
  char option;

  bool general() const { return name[0] == 'g'; }
  bool definite() const { return name[0] == 'p'; }
  bool scales() const { return name[0] != 's' && name[1] != 't'; }
  int below() const { return name[1] == 't' ? 1 : name[1] == 'b' ? 3 : n; }
  int above() const { return name == "gb" ? 5 : below(); }

  Matrix matrix() const {
    if (definite()) return stored::definite(n, below());
    return general() ? band(random(n, n), below(), above()) : symmetric(n);
  }
};

template <class Test>
void every_driver(Test test) {
  for (const char* name : {"po", "pp", "pb", "pt", "sy", "sp", "gb", "gt"})
    for (const char option : std::string(name[0] == 'g' ? "NT" : "UL")) {
      SCOPED_TRACE(testing::Message() << name << ' ' << option);
      test(Driver{name, option});
    }
}

// The arguments of a driver; they last from one call to the next.
struct System {
  Driver driver;
  Layout l{driver.name[1] == 'p'   ? Packed
           : driver.name[1] == 'b' ? Band
                                   : Full,
           driver.option, n, driver.below()};
  BandLayout band{n, n, driver.below(), driver.above(), 0};
  Vector a, dl, d, du;
  Vector af = Vector(2 * n * n, NAN), dlf = Vector(n), df = dlf, duf = dlf, du2 = dlf, r = dlf, c = dlf;
  Vector ferr = Vector(nrhs), berr = ferr, work = Vector(3 * n);
  Integers ipiv = Integers(n), iwork = ipiv;
  Matrix x{n, nrhs, NAN};
  char equed = 'N';
  double rcond = -1;

  System(const Driver& driver, const Matrix& m)
      : driver(driver),
        a(driver.general() ? band.store(m) : l.store(m)),
        dl(diagonal_of(m, -1)),
        d(diagonal_of(m, 0)),
        du(diagonal_of(m, 1)) {}

  int solve(char fact, Matrix b) {
    int info = -99;
    const char o = driver.option;
    const auto run = [&](const char* name, auto routine, const auto&... head) {
      if (driver.name == name)
        call(routine, fact, head..., b, n, x, n, &rcond, ferr, berr, work, iwork, &info);
    };
    run("po", dposvx_, o, n, nrhs, a, l.ld(), af, n, &equed, r);
    run("pp", dppsvx_, o, n, nrhs, a, af, &equed, r);
    run("pb", dpbsvx_, o, n, l.kd, nrhs, a, l.ld(), af, l.kd + 1, &equed, r);
    run("sp", dspsvx_, o, n, nrhs, a, af, ipiv);
    run("gb", dgbsvx_, o, n, band.kl, band.ku, nrhs, a, band.ld(), af, n, ipiv, &equed, r, c);
    run("gt", dgtsvx_, o, n, nrhs, dl, d, du, dlf, df, duf, du2, ipiv);
    if (driver.name == "pt")
      call(dptsvx_, fact, n, nrhs, d, du, df, duf, b, n, x, n, &rcond, ferr, berr, work, &info);
    if (driver.name == "sy")
      call(dsysvx_, fact, o, n, nrhs, a, l.ld(), af, n, ipiv, b, n, x, n, &rcond, ferr, berr, work, 3 * n,
           iwork, &info);
    return info;
  }
};

Exact inverse(const Matrix& a) {
  matrices::Matrix square(a.n);
  square.entries = a.entries;
  Exact x(a.n, a.n);
  x.entries = matrices::inverse(square).entries;
  return x;
}

Matrix graded(const Matrix& a, double step) {
  return made_of(n, n, [&](int i, int j) { return a(i, j) * std::pow(step, i % 5 + j % 5); });
}

// op(A) X = B
void expect_bounded(const System& s, const Matrix& op, const Matrix& b) {
  const Exact error = inverse(op) * b - s.x;
  for (int j = 0; j < nrhs; ++j) {
    long double wrong = 0, size = 0;
    for (int i = 0; i < n; ++i)
      wrong = std::max(wrong, std::abs(error(i, j))), size = std::fmax(size, std::abs(s.x(i, j)));
    EXPECT_LE(wrong / size, s.ferr[j]);
    EXPECT_LT(s.berr[j], 4 * epsilon);
  }
  EXPECT_FALSE(std::isnan(norm(error)));
}

TEST(ExpertDrivers, TheBoundsHoldAndTheConditionIsNearTheTruth) {
  every_driver([](const Driver& driver) {
    for (const double step : {1.0, 8.0}) {
      const Matrix a = graded(driver.matrix(), step), op = driver.option == 'T' ? transposed(a) : a;
      const double truth = double(1 / (norm(op) * norm(inverse(op))));
      System s(driver, a);
      for (const char fact : {'N', 'F'}) {
        const Matrix b = random(n, nrhs, fact);
        EXPECT_EQ(s.solve(fact, b), 0);
        EXPECT_TRUE(s.rcond >= 0.999 * truth && s.rcond <= 10 * truth) << s.rcond << " for " << truth;
        expect_bounded(s, op, b);
        EXPECT_LT(s.ferr[0], 300 * n * epsilon / truth);
      }
    }
  });
}

TEST(ExpertDrivers, WhatIsSingularToWorkingPrecisionIsSolvedAndScalingCuresIt) {
  every_driver([](const Driver& driver) {
    const Matrix a = graded(driver.matrix(), 1e3), op = driver.option == 'T' ? transposed(a) : a,
                 b = random(n, nrhs);
    System s(driver, a);
    EXPECT_EQ(s.solve('N', b), n + 1);
    EXPECT_LT(residual(op, s.x, b), 30);
    if (!driver.scales()) return;
    for (const char fact : {'E', 'F'}) {
      EXPECT_EQ(s.solve(fact, b), 0);
      EXPECT_EQ(s.equed, driver.general() ? 'B' : 'Y');
      expect_bounded(s, op, b);
    }
  });
}

TEST(ExpertDrivers, ASingularMatrixLeavesXAlone) {
  every_driver([](const Driver& driver) {
    const Matrix sound = stored::definite(n, std::min(driver.below(), 3));
    System s(driver, made_of(n, n, [&](int i, int j) { return i == 6 || j == 6 ? 0 : sound(i, j); }));
    EXPECT_EQ(s.solve(driver.scales() ? 'E' : 'N', random(n, nrhs)), 7);
    EXPECT_EQ(s.rcond, 0);
    EXPECT_TRUE(std::isnan(s.x(0, 0)));
  });
}

// U has 1, 2 and 4 in its last column, and A nothing above 1.
TEST(ExpertDrivers, TheBandDriverTellsTheGrowthOfItsPivots) {
  Matrix a = identity(n);
  a(1, 0) = a(2, 0) = a(2, 1) = -1, a(0, 2) = a(1, 2) = 1;
  System regular({"gb", 'N'}, a);
  EXPECT_EQ(regular.solve('N', random(n, nrhs)), 0);
  EXPECT_EQ(regular.work[0], 0.25);
  a(5, 5) = 0, a(9, 9) = 100;
  System singular({"gb", 'N'}, a);
  EXPECT_EQ(singular.solve('N', random(n, nrhs)), 6);
  EXPECT_EQ(singular.work[0], 0.25);
}

// Bidiagonal factors whose inverses grow like 2^n; on the way 0 meets an infinity.
TEST(Condition, ASolutionThatOverflowsMeansSingular) {
  const int order = 1030;
  const Vector ones(order, 1), zeros(order, 0), twos(order, -2), work(3 * order);
  Integers ipiv(order), iwork(order);
  for (int i = 0; i < order; ++i) ipiv[i] = i + 1;
  const Matrix l = made_of(order, order, [](int i, int j) { return i == j ? 1 : i == j + 1 ? -2 : 0; });
  const BandLayout band{order, order, 2, 0, 2};
  Vector factors = band.store(l);
  std::ranges::replace_if(factors, [](double x) { return std::isnan(x); }, 0);
  for (const double anorm : {3.0, double(NAN)}) {
    double rcond[4]{-1, -1, -1, -1};
    int info;
    call(dgtcon_, '1', order, zeros, ones, twos, zeros, ipiv, anorm, &rcond[0], Vector(work), iwork, &info);
    call(dgbcon_, '1', order, 2, 0, factors, band.ld(), ipiv, anorm, &rcond[1], Vector(work), iwork, &info);
    call(dsycon_, 'L', order, l, order, ipiv, anorm, &rcond[2], Vector(work), iwork, &info);
    Vector broken = twos;
    broken[order - 2] = 0;
    call(dptcon_, order, ones, broken, anorm, &rcond[3], Vector(work), &info);
    for (const double r : rcond) EXPECT_TRUE(anorm == 3 ? r == 0 : std::isnan(r)) << r;
  }
}

TEST(Scaling, TheDiagonalOfADefiniteMatrixBecomesOne) {
  Vector s(3);
  double scond, amax;
  int info;
  call(dpoequb_, 3, diagonal(3, 3, {4, 16, 100}), 3, s, &scond, &amax, &info);
  EXPECT_EQ(s, (Vector{0.5, 0.25, 0.125}));
  EXPECT_TRUE(scond == 0.2 && amax == 100);
  call(dpoequ_, 3, diagonal(3, 3, {4, 0, -1}), 3, s, &scond, &amax, &info);
  EXPECT_EQ(info, 2);

  Matrix a = diagonal(3, 3, {1e-310, 1, 9});
  char equed;
  call(dpoequ_, 3, a, 3, s, &scond, &amax, &info);
  call(dlaqsy_, 'U', 3, a, 3, s, 0.1, amax, &equed);
  EXPECT_EQ(equed, 'N');
  call(dlaqsy_, 'U', 3, a, 3, s, scond, amax, &equed);
  EXPECT_LT(ratio(a - identity(3), 1), 30);
}

TEST(Scaling, ABandGetsTheFactorsOfItsFullMatrix) {
  for (const BandLayout& l : {BandLayout{9, 9, 2, 1, 0}, {9, 7, 3, 0, 0}, {4, 9, 1, 2, 0}, {9, 4, 1, 1, 0}})
    for (const auto& [of_band, of_full] : {std::pair{&dgbequ_, &dgeequ_}, {dgbequb_, dgeequb_}}) {
      const Matrix a = band(random(l.m, l.n), l.kl, l.ku);
      Vector got(l.m + l.n + 3), wanted = got;
      int info[2];
      const auto run = [&](auto routine, Vector& out, int* info, const auto&... matrix) {
        call(routine, l.m, l.n, matrix..., &out[3], &out[3 + l.m], &out[0], &out[1], &out[2], info);
      };
      run(of_band, got, info, l.kl, l.ku, l.store(a), l.ld());
      run(of_full, wanted, info + 1, a, l.m);
      EXPECT_EQ(got, wanted) << l;
      EXPECT_EQ(info[0], info[1]) << l;
    }
}

}  // namespace
