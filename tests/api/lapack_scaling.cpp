// What scaling does to eigenvalues and eigenvectors. It must make small eigenvalues accurate and spoil
// nothing, by any driver, whatever it is asked for, and on any number of threads.
#include "support/schur_forms.hpp"

extern "C" {
void dgeev_(), dgeevx_(), dggev_(), dggevx_(), dhsein_();
}

namespace {

using namespace schur_forms;
using schur_forms::random;
using Complex = std::complex<long double>;

// The companion matrix of a polynomial with these roots.
Matrix companion(const std::vector<Complex>& roots) {
  const int n = int(roots.size());
  std::vector<Complex> coefficients(n + 1);
  coefficients[0] = 1;
  for (int k = 0; k < n; ++k)
    for (int i = k + 1; i > 0; --i) coefficients[i] -= roots[k] * coefficients[i - 1];
  return made_of(n, n, [&](int i, int j) { return i == 0 ? -coefficients[j + 1].real() : i == j + 1; });
}
std::vector<Complex> graded_roots(bool complex, long double scale) {
  std::vector<Complex> roots;
  for (int k = 0; k < 7; k += 1 + complex) {
    const long double size = -scale * std::pow(100.0L, -k);
    roots.push_back(complex ? Complex(size, size / 3) : Complex(size));
    if (complex) roots.push_back(conj(roots.back()));
  }
  return roots;
}

// Systems side by side, with their unknowns mixed.
Matrix side_by_side(const std::vector<Matrix>& systems) {
  const int count = int(systems.size()), order = systems[0].n;
  return made_of(count * order, count * order, [&](int i, int j) {
    return i % count == j % count ? systems[i % count](i / count, j / count) : 0;
  });
}

struct Solution {
  Values w;
  Matrix vl, vr;
  int info;

  // By dgeev or dggev without a letter for the balancing.
  Solution(Matrix a, Matrix b, bool pencil, char balanc, const char* jobs)
      : w(a.n), vl(a.n, a.n), vr(a.n, a.n) {
    const int n = a.n, lwork = 100 * n;
    int ilo, ihi;
    double norms[2];
    const Vector work(lwork), left(n), right(n), rconde(n), rcondv(n);
    const Integers iwork(2 * n + 6), bwork(n);
    if (!pencil && !balanc) {
      call(dgeev_, jobs, jobs + 1, n, a, n, w.re, w.im, vl, n, vr, n, work, lwork, &info);
    } else if (!pencil) {
      call(dgeevx_, balanc, jobs, jobs + 1, 'N', n, a, n, w.re, w.im, vl, n, vr, n, &ilo, &ihi, right, norms,
           rconde, rcondv, work, lwork, iwork, &info);
    } else if (!balanc) {
      call(dggev_, jobs, jobs + 1, n, a, n, b, n, w.re, w.im, w.beta, vl, n, vr, n, work, lwork, &info);
    } else {
      call(dggevx_, balanc, jobs, jobs + 1, 'N', n, a, n, b, n, w.re, w.im, w.beta, vl, n, vr, n, &ilo, &ihi,
           left, right, norms, norms + 1, rconde, rcondv, work, lwork, iwork, bwork, &info);
    }
  }

  // How far the nearest eigenvalue is from one of these, beside it, at worst.
  double worst_error(const std::vector<Complex>& wanted) const {
    long double worst = 0;
    for (const Complex& x : wanted) {
      long double nearest = infinity;
      for (std::size_t k = 0; k + 1 < w.re.size(); ++k)
        nearest = std::min(nearest, std::abs(Complex(w.re[k], w.im[k]) / (long double)w.beta[k] - x));
      worst = std::max(worst, nearest / std::abs(x));
    }
    return double(worst);
  }
};

// Whether each eigenvalue has a vector: dhsein finds those of a Hessenberg matrix from the values alone.
void expect_values_of(const Matrix& hessenberg, Values w) {
  const int n = hessenberg.n;
  for (int k = 0; k < n; ++k) w.re[k] /= w.beta[k], w.im[k] /= w.beta[k], w.beta[k] = 1;
  Matrix v(n, n);
  int found, info;
  const Integers failed(n);
  call(dhsein_, 'R', 'N', 'N', Integers(n, 1), n, hessenberg, n, w.re, w.im, v, n, v, n, n, &found,
       Vector(n * (n + 2)), failed, failed, &info);
  expect_eigenvectors('R', hessenberg, identity(n), w, v, false);
}

// The least sine of the angle between two columns.
double least_sine(const Matrix& v) {
  const Exact products = transposed(v) * v;
  long double least = 1;
  for (int j = 0; j < v.n; ++j)
    for (int i = 0; i < j; ++i)
      least = std::min(least, 1 - products(i, j) * products(i, j) / (products(i, i) * products(j, j)));
  return std::sqrt(std::max(0.0, double(least)));
}

TEST(Scaling, MakesSmallEigenvaluesAccurateAndSpoilsNothing) {
  struct Case {
    const char* name;
    Matrix a;
    std::vector<Complex> small_values{};  // that only scaling finds
    bool independent = false;             // all vectors, though eigenvalues are repeated
    bool hessenberg = false;
  };
  std::vector<Case> cases;
  for (const bool complex : {false, true}) {
    const std::vector<Complex> roots = graded_roots(complex, 1);
    cases.push_back({complex ? "complex roots" : "real roots", companion(roots), roots});
  }
  std::vector<Matrix> polynomials;  // so many that a team mends their vectors
  std::vector<Complex> all_roots;
  for (int k = 0; k < 24; ++k) {
    const std::vector<Complex> roots = graded_roots(k % 2 == 0, 1 + k / 24.0L);
    if (roots.size() == 8) polynomials.push_back(companion(roots));
    if (roots.size() == 8) all_roots.insert(all_roots.end(), roots.begin(), roots.end());
  }
  cases.push_back({"many polynomials", side_by_side(polynomials), all_roots});
  const Matrix nearly_triangular = made_of(7, 7, [](int i, int j) {
    return i == j ? i + 1 : i < j ? 1 : 1e-30;
  });
  cases.push_back({"identical systems", side_by_side(std::vector<Matrix>(3, nearly_triangular)), {}, true});
  const Matrix ones = made_of(100, 100, [](int i, int j) { return i <= j + 1; });
  const Matrix any = random(12, 12, 1);
  const Matrix nearly_hessenberg =
      made_of(12, 12, [&](int i, int j) { return any(i, j) * (i <= j + 1 ? 1 : 1e-30); });
  cases.push_back({.name = "ones", .a = ones, .hessenberg = true});
  cases.push_back({.name = "nearly Hessenberg", .a = nearly_hessenberg, .hessenberg = true});

  for (const Case& c : cases)
    for (const int threads : {1, 8})
      for (const bool pencil : {false, true})
        for (const char balanc : {'\0', 'N', 'P', 'S', 'B'})
          for (const char* jobs : {"NN", "VN", "NV", "VV"}) {
            SCOPED_TRACE(testing::Message() << c.name << (pencil ? ", pencil " : ", matrix ")
                                            << (balanc ? balanc : '-') << jobs << " on " << threads);
            const Threads team(threads);
            const int n = c.a.n;
            const Solution s(c.a, identity(n), pencil, balanc, jobs);
            ASSERT_EQ(s.info, 0);
            const bool scaled = balanc == 'S' || balanc == 'B' || (!balanc && !pencil);
            if (scaled && !c.small_values.empty()) EXPECT_LT(s.worst_error(c.small_values), 0.01);
            if (c.hessenberg && jobs[0] == jobs[1]) expect_values_of(c.a, s.w);
            if (jobs[0] == 'V') expect_eigenvectors('L', c.a, identity(n), s.w, s.vl, !pencil);
            if (jobs[1] == 'V') expect_eigenvectors('R', c.a, identity(n), s.w, s.vr, !pencil);
            if (c.independent && jobs[1] == 'V') EXPECT_GT(least_sine(s.vr), 1e-3);
            if (c.independent && jobs[0] == 'V') EXPECT_GT(least_sine(s.vl), 1e-3);
          }
}

// Only its small eigenvalues are spoiled, which hardly shows in the determinant of A - mu I for a large mu.
TEST(Scaling, SpoilsNoGrowingColumnsWithoutVectors) {
  const int n = 104;
  const Matrix growing = made_of(n, n, [](int i, int j) { return i <= j + 1 ? j + 1 : 0; });
  expect_values_of(growing, Solution(growing, identity(n), false, 'B', "NN").w);
}

TEST(Scaling, WithoutMemoryTheCallSaysWhatItCannotTell) {
  const Matrix a = companion(graded_roots(false, 1));
  for (const bool pencil : {false, true})
    for (const char balanc : {'\0', 'N', 'P', 'S', 'B'})
      for (const char* jobs : {"NN", "VN", "NV", "VV"}) {
        const NoMemory none;
        const bool scaled = balanc == 'S' || balanc == 'B' || (!balanc && !pencil);
        EXPECT_EQ(Solution(a, identity(a.n), pencil, balanc, jobs).info, scaled ? -1023 : 0)
            << pencil << balanc << jobs;
        EXPECT_EQ(NoMemory::reports.size(), scaled ? 1 : 0);
      }
}

}  // namespace
