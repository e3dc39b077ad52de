// Matrices that engineers have and that are hard to solve, most of them with entries that span many powers of
// ten, and those of textbooks, with repeated and vanishing values. Every driver that can take one must solve
// it, to a small multiple of the rounding error.
#include "support/schur_forms.hpp"
#include "support/symmetric_drivers.hpp"

extern "C" void dgesvd_(), dgesdd_(), dgesvj_(), dgejsv_(), dggsvd_(), dgeev_(), dgeevx_(), dggev_(),
    dggevx_(), dgehrd_(), dorghr_(), dhseqr_(), dtrsen_(), dsytrf_(), dsytri_(), dpotrf_(), dpotri_(),
    dgeqrf_(), dorgqr_();

namespace {

using namespace schur_forms;
using dense::random;
using spectra::Tridiagonal;

double power_of_ten(double exponent) { return std::pow(10, std::round(exponent)); }

// A chain of masses between springs.
Matrix springs(int n, double decades, unsigned seed) {
  Vector k = random(n + 1, 1, seed).entries, d(n), e(n);
  for (double& stiffness : k) stiffness = power_of_ten(decades / 2 * stiffness);
  for (int i = 0; i < n; ++i) d[i] = k[i] + k[i + 1], e[i] = -k[i + 1];
  return Tridiagonal(d, e).full();
}
Matrix links(int n, double decades, unsigned seed) {
  const Matrix r = random(n, 2, seed);
  Vector d(n), e(n);
  for (int i = 0; i < n; ++i) d[i] = r(i, 0) > -0.6, e[i] = power_of_ten(decades / 2 * r(i, 1));
  return Tridiagonal(d, e).full();
}
Matrix glued_pairs(int n, double coupling) {
  return made_of(n, n, [&](int i, int j) {
    return i == j ? 1 + i % 2 : i + 1 != j ? 0 : i % 2 == 0 ? 1 : coupling;
  });
}
Matrix graded_rows(int n, double decades) {
  const Matrix r = random(n, n);
  return made_of(n, n, [&](int i, int j) { return r(i, j) * std::pow(10, -decades * i / n); });
}
Matrix kahan(int n, double angle) {
  return made_of(n, n, [&](int i, int j) {
    return i > j ? 0 : std::pow(std::sin(angle), i) * (i == j ? 1 : -std::cos(angle));
  });
}
Matrix frank(int n) {
  return made_of(n, n, [&](int i, int j) { return i > j + 1 ? 0 : n - std::max(i, j); });
}
Matrix turned_about(const Matrix& a) {  // the other diagonal
  return made_of(a.n, a.n, [&](int i, int j) { return a(a.n - 1 - j, a.n - 1 - i); });
}
// Of the polynomial with the roots first, first * ratio ...
Matrix companion(int n, double first, double ratio) {
  std::vector<long double> c(n + 1);
  c[0] = 1;
  long double root = first;
  for (int k = 0; k < n; ++k, root *= ratio)
    for (int i = k + 1; i > 0; --i) c[i] += root * c[i - 1];
  return made_of(n, n, [&](int i, int j) { return i == 0 ? -c[j + 1] : i == j + 1; });
}
// Each eigenvalue is 1 and a fifth root of `coupling`.
Matrix ring_of_five(double coupling) {
  return made_of(5, 5, [&](int i, int j) { return i == j || i == j + 1 ? 1 : j == i + 4 ? coupling : 0; });
}
Matrix reactions(int n, double decades) {
  const Matrix r = random(3 * n, 3);
  Matrix rates(n, n);
  for (int k = 0; k < r.m; ++k) {
    const int from = int((r(k, 0) + 1) / 2 * n), to = int((r(k, 1) + 1) / 2 * n);
    const double rate = std::pow(10, decades / 2 * r(k, 2));
    rates(from, from) -= rate, rates(to, from) += rate;
  }
  return rates;
}
Matrix convection(int n, double speed) {  // with upwind differences
  const double diffusion = (n + 1.) * (n + 1), flow = speed * (n + 1);
  return made_of(n, n, [&](int i, int j) {
    return i == j ? -2 * diffusion - flow : i == j + 1 ? diffusion + flow : j == i + 1 ? diffusion : 0;
  });
}

Matrix exchange(int n) {
  return made_of(n, n, [&](int i, int j) { return i + j == n - 1; });
}
Matrix cycle(int n) {
  return made_of(n, n, [&](int i, int j) { return i == (j + 1) % n; });
}

struct Hard {
  std::string name;
  Matrix a;
  bool sensitive = false;  // rounding errors change its small eigenvalues
};

std::vector<Hard> table() {
  return {
      {"glued Wilkinson", spectra::glued(63, 1e-8)},
      {"springs", springs(34, 14, 1328)},
      {"stiff springs", springs(40, 28, 8)},
      {"links", links(51, 17, 109)},
      {"glued pairs", glued_pairs(58, 1.7710705275360545e-13)},
      {"all entries equal and tiny", Matrix(13, 13, 0.7e-290)},
      {"a row that underflows", diagonal(2, 2, {1, 1e-313})},
      {"graded rows", graded_rows(60, 80)},
      {"Kahan", kahan(65, 0.5)},
      {"Frank", frank(30)},
      {"Frank, turned", turned_about(frank(75)), true},
      {"companion", companion(7, 1, 1e-2)},
      {"companion with tiny coefficients", companion(18, 1000, 0.0075)},
      {"transposed companion", transposed(companion(20, 1, 0.1))},
      {"ring of five", ring_of_five(0.001)},
      {"reactions", reactions(60, 16)},
      {"convection", convection(60, 1e9)},
      {"zeros", Matrix(5, 5)},
      {"identity", identity(8)},
      {"ones", Matrix(9, 9, 1), true},
      {"signs", made_of(5, 5, [](int i, int j) { return (i + j) % 2 ? -1 : 1; }), true},
      {"checkers", made_of(8, 8, [](int i, int j) { return (i + j) % 2; }), true},
      {"projector", made_of(30, 30, [](int i, int j) { return i / 2 == j / 2 ? 0.5 : 0; }), true},
      {"exchange", exchange(8)},
      {"cycle", cycle(6)},
      {"nilpotent", made_of(30, 30, [](int i, int j) { return j == i + 1; })},
      {"Jordan", made_of(4, 4, [](int i, int j) { return i == j ? 2 : j == i + 1; })},
      {"magic", from_rows(4, {16, 2, 3, 13, 5, 11, 10, 8, 9, 7, 6, 12, 4, 14, 15, 1}), true},
  };
}

template <class Judge>
void all_of(Judge judge) {
  for (const Hard& hard : table()) {
    SCOPED_TRACE(hard.name);
    judge(hard);
  }
}

TEST(HardMatrices, SymmetricEigenproblem) {
  all_of([](const Hard& hard) {
    const Matrix& a = hard.a;
    if (a == transposed(a)) symmetric_drivers::expect_every_driver_solves(a, 3);
  });
}

Vector times(double factor, Vector x) {
  for (double& entry : x) entry *= factor;
  return x;
}

TEST(HardMatrices, SingularValues) {
  all_of([](const Hard& hard) {
    const Matrix& a = hard.a;
    for (const std::string driver : {"dgesvd", "dgesdd", "dgesvj", "dgejsv", "dgejsv without U"}) {
      SCOPED_TRACE(driver);
      const int n = a.n, lwork = 4 * n * n + 100 * n;
      Matrix f = a, u(n, n), vt(n, n);
      Vector s(n), work(lwork);
      Integers iwork(8 * n);
      int info = -99, left = n;  // so many columns of U are vectors
      if (driver == "dgesvd") call(dgesvd_, 'A', 'A', n, n, f, n, s, u, n, vt, n, work, lwork, &info);
      if (driver == "dgesdd") call(dgesdd_, 'A', n, n, f, n, s, u, n, vt, n, work, lwork, iwork, &info);
      if (driver == "dgesvj") {
        call(dgesvj_, 'G', 'U', 'V', n, n, f, n, s, 0, vt, n, work, lwork, &info);
        u = f, vt = transposed(vt), s = times(work[0], s), left = int(work[2]);
      }
      if (driver.starts_with("dgejsv")) {
        if (driver != "dgejsv") left = 0;
        call(dgejsv_, 'C', left ? 'U' : 'N', 'V', 'N', 'N', 'N', n, n, f, n, s, u, n, vt, n, work, lwork,
             iwork, &info);
        vt = transposed(vt), s = times(work[0] / work[1], s);
      }
      ASSERT_EQ(info, 0);
      EXPECT_TRUE(std::ranges::is_sorted(s, std::greater()) && s.back() >= 0 && !has_minus_zero(s));
      if (left > 0) EXPECT_LT(ratio(a - u * diagonal(n, n, s) * vt, n * norm(a)), 30);
      EXPECT_LT(orthogonality(part(u, 0, 0, n, left)), 30);
      EXPECT_LT(orthogonality(transposed(vt)), 30);
    }
  });
}

// With the differences of neighbours for the second matrix.
TEST(HardMatrices, GeneralizedSingularValues) {
  all_of([](const Hard& hard) {
    const Matrix& a = hard.a;
    const int n = a.n;
    const Matrix b = made_of(n, n, [](int i, int j) { return i == j ? 1 : i + 1 == j ? -1 : 0; });
    Matrix f = a, g = b, u(n, n), v(n, n), q(n, n);
    Vector alpha(n), beta(n);
    int k, l, info;
    call(dggsvd_, 'U', 'V', 'Q', n, n, n, &k, &l, f, n, g, n, alpha, beta, u, n, v, n, q, n, Vector(6 * n),
         Integers(n), &info);
    ASSERT_EQ(std::tuple(info, k, l), std::tuple(0, 0, n));
    const Matrix r = band(f, 0, n);
    expect_equivalent(a, u, Matrix(diagonal(n, n, alpha) * r), q);
    expect_equivalent(b, v, Matrix(diagonal(n, n, beta) * r), q);
  });
}

// They are their own factors and inverses, but for the order.
TEST(HardMatrices, PermutationsGiveExactAnswers) {
  for (const int n : {1, 2, 3, 5, 8, 40})
    for (const Matrix& a : {identity(n), exchange(n), cycle(n)}) {
      SCOPED_TRACE(testing::Message() << "order " << n << (a == identity(n) ? ", identity" : ""));
      const int lwork = 100 * n;
      Vector work(lwork), tau(n);
      Integers ipiv(n);
      int info;
      const auto expect_inverse = [&](const Matrix& x) {
        EXPECT_EQ(info, 0);
        EXPECT_EQ(x, transposed(a));
        EXPECT_FALSE(has_minus_zero(x.entries));
      };
      Matrix x = a;
      call(dgetrf_, n, n, x, n, ipiv, &info);
      call(dgetri_, n, x, n, ipiv, work, lwork, &info);
      expect_inverse(x);
      if (a == transposed(a)) {
        x = a;
        call(dsytrf_, 'L', n, x, n, ipiv, work, lwork, &info);
        call(dsytri_, 'L', n, x, n, ipiv, work, &info);
        expect_inverse(made_of(n, n, [&](int i, int j) { return x(std::max(i, j), std::min(i, j)); }));
      }
      if (a == identity(n)) {
        x = a;
        call(dpotrf_, 'U', n, x, n, &info);
        call(dpotri_, 'U', n, x, n, &info);
        expect_inverse(x);
      }
      x = a;
      call(dgeqrf_, n, n, x, n, tau, work, lwork, &info);
      call(dorgqr_, n, n, n, x, n, tau, work, lwork, &info);
      EXPECT_EQ(made_of(n, n, [&](int i, int j) { return std::abs(x(i, j)); }), a);
      EXPECT_FALSE(has_minus_zero(x.entries));
    }
}

// How many eigenvalues of `w` are not among those of `others`, to 10 % each.
int lost(const Values& w, const Values& others, int n) {
  const auto value = [](const Values& v, int i) { return std::complex(v.re[i], v.im[i]) / v.beta[i]; };
  int count = 0;
  for (int i = 0; i < n; ++i) {
    double nearest = infinity;
    for (int j = 0; j < n; ++j) nearest = std::min(nearest, std::abs(value(others, j) - value(w, i)));
    count += !(nearest <= 0.1 * std::abs(value(w, i)));
  }
  return count;
}

// Those of pencils with B = I too. Asking for vectors must not change the eigenvalues.
TEST(HardMatrices, EigenvaluesAndVectors) {
  all_of([](const Hard& hard) {
    const Matrix& a = hard.a;
    const int n = a.n, lwork = 2 * n * n + 200 * n;
    const Matrix one = identity(n);
    for (const std::string driver : {"dgeev", "dggev", "dgeevx", "dggevx"})
      for (const char balanc : std::string(driver.back() == 'x' ? "NPSB" : "-")) {
        Values without(n);
        for (const std::string jobs : {"NN", "NV", "VN", "VV"}) {
          SCOPED_TRACE(driver + ' ' + balanc + ' ' + jobs);
          const bool pencil = driver[2] == 'g';
          Matrix f = a, b = one, vl(n, n), vr(n, n);
          Values w(n);
          Vector scales(n), more_scales(n), conditions(n), more_conditions(n), norms(2), work(lwork);
          Integers iwork(2 * n + 6), bwork(n);
          int info = -99, ilo, ihi;
          const char left = jobs[0], right = jobs[1];
          if (driver == "dgeev")
            call(dgeev_, left, right, n, f, n, w.re, w.im, vl, n, vr, n, work, lwork, &info);
          if (driver == "dggev")
            call(dggev_, left, right, n, f, n, b, n, w.re, w.im, w.beta, vl, n, vr, n, work, lwork, &info);
          if (driver == "dgeevx")
            call(dgeevx_, balanc, left, right, 'N', n, f, n, w.re, w.im, vl, n, vr, n, &ilo, &ihi, scales,
                 norms, conditions, more_conditions, work, lwork, iwork, &info);
          if (driver == "dggevx")
            call(dggevx_, balanc, left, right, 'N', n, f, n, b, n, w.re, w.im, w.beta, vl, n, vr, n, &ilo,
                 &ihi, scales, more_scales, &norms[0], &norms[1], conditions, more_conditions, work, lwork,
                 iwork, bwork, &info);
          ASSERT_EQ(info, 0);
          if (left == 'V') expect_eigenvectors('L', a, one, w, vl, !pencil, 100);
          if (right == 'V') expect_eigenvectors('R', a, one, w, vr, !pencil, 100);
          if (jobs == "NN") without = w;
          if (!hard.sensitive) EXPECT_EQ(lost(without, w, n), 0);
        }
      }
  });
}

// The sensitivity of a cluster, for which Sylvester equations are solved.
TEST(HardMatrices, InvariantSubspaces) {
  all_of([](const Hard& hard) {
    const int n = hard.a.n, lwork = 4 * n * n + 100 * n;
    const Matrix a = norm(hard.a) < 1e-200 ? 1e290 * hard.a : hard.a;  // these routines don't scale
    Matrix t = a;
    Vector tau(n), work(lwork);
    Values w(n);
    Integers selected(n), iwork(lwork);
    for (int i = 0; i < n; ++i) selected[i] = i % 2;
    int info, m;
    double s, sep;
    call(dgehrd_, n, 1, n, t, n, tau, work, lwork, &info);
    Matrix q = t;
    call(dorghr_, n, 1, n, q, n, tau, work, lwork, &info);
    call(dhseqr_, 'S', 'V', n, 1, n, t, n, w.re, w.im, q, n, work, lwork, &info);
    ASSERT_EQ(info, 0);
    call(dtrsen_, 'B', 'V', selected, n, t, n, q, n, w.re, w.im, &m, &s, &sep, work, lwork, iwork, lwork,
         &info);
    if (info == 1) return;  // eigenvalues too close to change places
    EXPECT_TRUE(s >= 0 && s <= 1 + 1e-15 && sep >= 0) << s << ' ' << sep;
    expect_equivalent(a, q, t, q);
  });
}

}  // namespace
