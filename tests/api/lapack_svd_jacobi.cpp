// The Jacobi drivers: every singular value of B D to a small relative error, whatever the diagonal D.
#include <set>

#include "serv/services.hpp"
#include "support/bidiagonal.hpp"
#include "support/error_log.hpp"
#include "support/fortran.hpp"
#include "support/guarded.hpp"

// Checks LAPACK's one-sided Jacobi SVD routines, above all for small relative errors when columns
// differ by hundreds of powers of ten. Reference values come from `exact_values`, a plain Jacobi
// method in long double; the drivers may return theirs scaled, so `expect_values` takes the factor
// that restores them. Preconditioned wraps one call of dgejsv_ and keeps its results along with
// the statistics from which `path` tells the way the routine went. The tests of dgesvj_, dgsvj0_
// and dgsvj1_ call them directly.
extern "C" void dgesvj_(), dgejsv_(), dgsvj0_(), dgsvj1_();

namespace {

using namespace dense;
using fortran::call;
using Doubles = std::vector<double>;
using Values = std::vector<long double>;

// By plain rotations in long double, whose range holds all squares.
Values exact_values(const Matrix& given) {
  Exact a(given);
  const auto dot = [&](int p, int q) {
    long double sum = 0;
    for (int i = 0; i < a.m; ++i) sum += a(i, p) * a(i, q);
    return sum;
  };
  // Ends after a sweep that turns no pair, or after 60. The columns are then orthogonal, and their
  // lengths are the singular values.
  for (int sweep = 0, turned = 1; turned && sweep < 60; ++sweep)
    for (int p = turned = 0; p < a.n; ++p)
      for (int q = p + 1; q < a.n; ++q) {
        const long double pp = dot(p, p), qq = dot(q, q), pq = dot(p, q);
        // A zero column gives 0 <= 0 and is passed over, so the division by pq below never meets a
        // zero.
        if (std::abs(pq) <= 1e-18L * std::sqrt(pp) * std::sqrt(qq)) continue;
        // Both terms of the sum have the same sign, so nothing cancels. Two equal columns of
        // length 1 give theta = 0, t = 1 and c = 0.707: column p becomes zero and q gets the
        // length 1.414.
        const long double theta = (qq - pp) / (2 * pq), t = 1 / (theta + copysignl(hypotl(1, theta), theta)),
                          c = 1 / hypotl(1, t);
        // The pair is complete before either element is overwritten, so both come from the old
        // values.
        for (int i = 0; i < a.m; ++i)
          std::tie(a(i, p), a(i, q)) = std::pair(c * (a(i, p) - t * a(i, q)), c * (a(i, q) + t * a(i, p)));
        turned = 1;
      }
  Values values;
  for (int p = 0; p < a.n; ++p) values.push_back(std::sqrt(dot(p, p)));
  return std::ranges::sort(values, std::greater{}), values;
}

// B has the condition number 4, and the columns are graded in no particular order.
Matrix graded(int m, int n, double decades) {
  Doubles values(n);
  for (int j = 0; j < n; ++j) values[j] = 4 - 3.0 * j / n;
  const Matrix b = with_singular_values(m, n, values);
  // For n = 20 the remainders run 0, 11, 2 and so on, each once, since 11 and 20 share no factor.
  // With 200 decades the first three columns are scaled by 1e100, 1e-10 and 1e80.
  return made_of(
      m, n, [&](int i, int j) { return b(i, j) * std::pow(10, decades * (0.5 - double(11 * j % n) / n)); });
}

// Each value is held to its own relative error, not to that of the largest. The 4 is the condition
// number of B in `graded`, and the first `kept` wanted values must not be zero.
void expect_values(const Doubles& sva, long double factor, const Values& wanted, int kept) {
  for (int i = 0; i < kept; ++i)
    ASSERT_LT(std::abs(sva[i] * factor / wanted[i] - 1), 30 * 4 * sva.size() * epsilon) << i;
}

TEST(Jacobi, GradedColumnsAndTriangles) {
  for (const auto [joba, m, n, decades] : {std::tuple{'G', 9, 1, 0},
                                           {'U', 4, 1, 0},
                                           {'G', 20, 20, 0},
                                           {'G', 30, 19, 30},
                                           {'G', 30, 19, 300},
                                           {'G', 30, 19, 600},
                                           {'L', 73, 70, 30},
                                           {'U', 73, 70, 30}})
    for (const std::string jobs : {"UV", "CA", "NN"}) {
      SCOPED_TRACE(testing::Message() << joba << jobs << " " << m << " x " << n << " over " << decades);
      const Matrix full = graded(m, n, decades);
      Matrix given = band(full, joba == 'U' ? 0 : m, joba == 'L' ? 0 : n);
      // A triangle cut out of a full matrix may be badly conditioned; adding the length of the
      // full column to the diagonal element keeps it dominant.
      for (int j = 0; j < n && joba != 'G'; ++j) given(j, j) += norm(part(full, 0, j, m, 1));
      // NAN fills the part that joba declares to be zero, so any use of it would show.
      Matrix a = made_of(m, n, [&](int i, int j) { return given(i, j) == 0 ? NAN : given(i, j); }),
             v = identity(n);
      // With 'C' for the left vectors work[0] is also an input, the tolerance factor, hence the 4.
      // With 'A' the rotations are applied to the v passed in, which is why it starts as the
      // identity.
      Doubles sva(n), work(std::max(6, m + n), 4);
      int info;
      call(dgesvj_, joba, jobs[0], jobs[1], m, n, a, m, sva, n, v, n, work, int(work.size()), &info);
      ASSERT_EQ(info, 0);
      expect_values(sva, work[0], exact_values(given), n);
      EXPECT_EQ(work[1], n);
      EXPECT_LT(work[3], 12);
      for (double& value : sva) value *= work[0];
      if (jobs != "NN") expect_decomposition(given, a, sva, transposed(v));
    }
}

TEST(Jacobi, OrthogonalColumnsTakeOneSweepOrTwo) {
  for (const int n : {6, 7}) {
    Doubles work(2 * n);
    int info;
    call(dgesvj_, 'G', 'U', 'N', n, n, identity(n), n, Doubles(n), 0, 0, 1, work, 2 * n, &info);
    // The fourth number counts the sweeps, n - 5 being 1 for order 6 and 2 for order 7. The two
    // zeros are the largest cosine and the largest sine in the last sweep.
    EXPECT_EQ(Doubles(work.begin(), work.begin() + 6), (Doubles{1, 1.0 * n, 1.0 * n, n - 5.0, 0, 0}));
  }
}

// Their cosine is a rounding error above the tolerance after every sweep.
TEST(Jacobi, ShortColumnsConverge) {
  for (const Doubles& columns : {Doubles{-5, -3, 0, -4}, {4, 0, 3, 5}}) {
    Matrix given(2, 2), v(2, 2);
    given.entries = columns;
    Matrix a = given;
    Doubles sva(2), work(6);
    int info;
    call(dgesvj_, 'G', 'U', 'V', 2, 2, a, 2, sva, 0, v, 2, work, 6, &info);
    EXPECT_EQ(info, 0);
    expect_values(sva, 1, exact_values(given), 2);
    expect_decomposition(given, a, sva, transposed(v));
  }
}

TEST(Jacobi, SingularMatricesConverge) {
  for (const auto [n, size] : {std::pair{3, 1.0}, {30, 1.0}, {30, 0x1p1000}})  // the last needs more sweeps
    for (const bool equal : {false, true}) {
      const Matrix r = random(n, n), given = made_of(n, n, [&](int i, int j) {
                                       return i > 0 ? size * r(i, j) : equal ? size * r(1, j) : 0;
                                     });
      Matrix a = given, v(n, n);
      Doubles sva(n), work(2 * n);
      int info;
      call(dgesvj_, 'G', 'U', 'V', n, n, a, n, sva, 0, v, n, work, 2 * n, &info);
      EXPECT_EQ(info, 0);
      // A zero singular value leaves its left vector undetermined, so the test compares A V with U
      // times the values and does not ask for an orthogonal U.
      EXPECT_LT(ratio(given * v - a * diagonal(n, n, sva), n * norm(given)), 30);
    }
}

// Kahan's matrix. Its columns shrink in many small steps, none of which would make a formula doubtful.
TEST(Jacobi, LengthsThatShrinkSlowlyStayTrue) {
  constexpr int n = 190;
  Matrix a = made_of(n, n, [](int i, int j) {
    return i > j ? 0 : std::pow(std::sin(0.1), i) * (i == j ? 1 : -std::cos(0.1));
  });
  Doubles work(2 * n);
  int info;
  call(dgesvj_, 'G', 'U', 'N', n, n, a, n, Doubles(n), 0, 0, 1, work, 2 * n, &info);
  EXPECT_EQ(info, 0);
  // work[2] counts the values above the underflow threshold, and only their left vectors are
  // checked.
  EXPECT_LT(orthogonality(part(a, 0, 0, n, int(work[2]))), 30);
}

// Rounding decides their order, and exchanges in the last sweep can keep columns apart that must meet.
TEST(Jacobi, ColumnsOfEqualLengthAllMeet) {
  constexpr int n = 10;
  for (unsigned seed = 1; seed < 100; ++seed) {
    const Matrix r = random(1, n, seed);
    // The columns are unit vectors, apart from the last, plus random elements in the first row,
    // through which alone they overlap.
    Matrix companion = made_of(n, n, [&](int i, int j) { return i > 0 ? i == j + 1 : 2 * r(0, j); });
    Doubles work(2 * n);
    int info;
    call(dgesvj_, 'G', 'U', 'N', n, n, companion, n, Doubles(n), 0, 0, 1, work, 2 * n, &info);
    ASSERT_EQ(info, 0);
    ASSERT_LT(orthogonality(companion), 30);
  }
}

TEST(Jacobi, SubnormalMatricesKeepTheirValues) {
  constexpr double size = 0x1p-1050;
  Matrix a = made_of(3, 3, [](int i, int j) { return i == j ? 2 * size : size; });
  Doubles sva(3), work(6);
  int info;
  call(dgesvj_, 'G', 'N', 'N', 3, 3, a, 3, sva, 0, 0, 1, work, 6, &info);
  EXPECT_EQ(info, 0);
  // The scale is divided by size first. A product sva * work[0] near 2^-1050 would be rounded to a
  // multiple of 2^-1074, a relative error of up to 2^-25, far above 1e-14.
  for (const int i : {0, 1, 2}) EXPECT_NEAR(sva[i] * (work[0] / size), i == 0 ? 4 : 1, 1e-14);
}

TEST(Jacobi, AProjectionShortensTheLengthThatItReports) {
  Doubles a{1e-150, 1e-150, 1e150, 0}, d{1, 1}, sva{std::sqrt(2.0) * 1e-150, 1e150};
  int info;
  // The columns are (1e-150, 1e-150) and (1e150, 0). Taking the projection on the long one out of
  // the short one leaves (0, 1e-150), so its length falls from 1.41e-150 to 1e-150. It is found in
  // sva[1], as the longer column moves to the front.
  call(dgsvj1_, 'N', 2, 2, 1, a, 2, d, sva, 0, 0, 1, 0x1p-53, 0x1p-1022, 1e-15, 1, Doubles(2), 2, &info);
  EXPECT_EQ(info, 0);
  EXPECT_NEAR(sva[1] / 1e-150, 1, 1e-14);
  // With no sweep allowed the result is the sweep limit less one, so -1 here does not point to the
  // first argument.
  call(dgsvj0_, 'N', 2, 2, a, 2, d, sva, 0, 0, 1, 0x1p-53, 0x1p-1022, 1e-15, 0, Doubles(2), 2, &info);
  EXPECT_EQ(info, -1);
}

// With the least work, and single elements for what is not wanted.
struct Preconditioned {
  Matrix u, v;
  Doubles sva, statistics;
  std::vector<int> iwork;
  int info;

  // The six letters of `jobs` are JOBA, JOBU, JOBV, JOBR, JOBT and JOBP in that order. The matrix
  // is taken by value because the driver overwrites it.
  Preconditioned(const std::string& jobs, Matrix a) : sva(a.n), iwork(a.m + 3 * a.n) {
    const int m = a.m, n = a.n;
    const bool left = jobs[1] != 'N', right = jobs[2] != 'N', estimates = jobs[0] == 'E' || jobs[0] == 'G';
    // A side that is not wanted gets a single 7, which must still be there after the call.
    u = left ? Matrix(m, jobs[1] == 'F' ? m : n, NAN) : Matrix(1, 1, 7),
    v = right ? Matrix(n, n, NAN) : Matrix(1, 1, 7);
    // For 24 x 20 with both sides this is 2 * 400 + 120 = 920, or 400 + 80 = 480 with 'J'. Without
    // vectors it is 81, and 480 if a condition estimate is asked for.
    const int lwork =
        std::max(2 * m + n, !left || !right  ? std::max(7, 4 * n + (estimates && !left && !right ? n * n : 1))
                            : jobs[2] == 'J' ? n * n + std::max(4 * n, 2 * n + 6)
                                             : 2 * n * n + 6 * n);
    Guarded memory(lwork);
    double* const work = memory.hold(Doubles(lwork, NAN));
    call(dgejsv_, jobs[0], jobs[1], jobs[2], jobs[3], jobs[4], jobs[5], m, n, a, m, sva, u, u.m, v, v.m, work,
         lwork, iwork, &info);
    // Copied out because the workspace ends with the constructor.
    statistics.assign(work, work + 7);
    EXPECT_TRUE((left || u(0, 0) == 7) && (right || v(0, 0) == 7));
  }
  // Long double keeps the quotient, and the products with it, from leaving the range of a double.
  long double factor() const { return (long double)statistics[0] / statistics[1]; }
  std::string path() const {
    // iwork[0] is the numerical rank, and the two statistics are condition estimates of successive
    // triangular factors, -1 standing for one not computed. Rank 20 sets the bound at 4.47; the
    // second estimate matters only if the first reaches it.
    const double bound = std::sqrt(iwork[0]), first = statistics[3], second = statistics[4];
    return first == -1      ? "from R"
           : first < bound  ? (iwork[0] < v.n ? "Q2, deficient" : "Q2")
           : second < bound ? "L3"
                            : "L3, rotations";
  }
};

TEST(PreconditionedJacobi, EveryPathDecomposes) {
  const Matrix r = random(24, 20), strong = graded(24, 20, 200);
  const std::vector<Matrix> matrices{
      r,
      strong,
      graded(20, 20, 30),
      transposed(graded(20, 20, 100)),
      random(5, 1),
      random(2, 2),
      Matrix(4, 3),
      made_of(24, 20, [&](int i, int j) { return j == 3 ? 0 : strong(i, j); }),
      made_of(12, 12, [](int i, int j) { return 1.0 / (i + j + 1); }),
      made_of(9, 7, [](int i, int j) { return i == j ? std::pow(-1e15, i) : 0; }),
      made_of(3, 3, [&](int i, int j) { return i == 1 ? 0 : r(i, j); }),
      made_of(40, 40, [](int i, int j) {
        return i > j ? 0 : std::pow(0.9, i) * std::pow(0.9999, j) * (i == j ? 1 : -0.4);
      })};
  std::set<std::string> paths;
  for (int number = 0; const Matrix& a : matrices) {
    const Values wanted = exact_values(a);
    ++number;
    for (const std::string options : {"CNNN", "GRTP", "ANTN", "RNNP"})
      for (const std::string sides : {"UV", "FV", "UJ", "FN", "NV", "NN"}) {
        SCOPED_TRACE(testing::Message() << "matrix " << number << " " << options << " " << sides);
        // "CNNN" with "UV" becomes "CUVNNN".
        Preconditioned x(options[0] + sides + options.substr(1), a);
        ASSERT_EQ(x.info, 0);
        // The assertion also scales x.sva in place, and the checks below rely on that. Errors are
        // measured against the largest value, since some options may drop tiny ones.
        for (int i = 0; i < a.n; ++i)
          ASSERT_LE(std::abs((x.sva[i] *= x.factor()) - wanted[i]), 30 * a.m * epsilon * wanted[0]);
        // Judges one set of vectors without the other: the images b * q must be orthogonal, with
        // the singular values as their lengths. Only the first n columns of q take part in this,
        // but all of them in the orthogonality.
        const auto expect_side = [&](const Matrix& b, const Matrix& q) {
          const Exact images = b * part(q, 0, 0, q.m, a.n), values(diagonal(a.n, a.n, x.sva));
          EXPECT_LT(ratio(transposed(images) * images - values * values, a.m * norm(a) * norm(a)), 30);
          EXPECT_LT(orthogonality(q), 30);
        };
        if (sides == "FN") expect_side(transposed(a), x.u);
        else if (sides == "NV") expect_side(a, x.v);
        else if (sides != "NN") expect_decomposition(a, x.u, x.sva, transposed(x.v));
        if (sides == "UV") paths.insert(x.path());
      }
  }
  // A change to the matrices above must still reach each of the five paths.
  EXPECT_EQ(paths, (std::set<std::string>{"from R", "Q2", "Q2, deficient", "L3", "L3, rotations"}));
}

TEST(PreconditionedJacobi, GradedColumnsOrRowsKeepEveryValue) {
  for (const int decades : {30, 300, 600})
    for (const std::string jobs : {"EUVNNN", "CNNRNP", "FUVNNN", "CNVNTN"}) {
      SCOPED_TRACE(jobs + " " + std::to_string(decades));
      const bool by_rows = jobs[0] == 'F' || jobs[4] == 'T';
      if (jobs[0] == 'F' && decades == 600) continue;  // its columns would span more than the range
      const Matrix a = graded(19, 19, decades);
      const Preconditioned x(jobs, by_rows ? transposed(a) : a);
      ASSERT_EQ(x.info, 0);
      // iwork[1] counts the values that were not set to zero. Over 600 decades some may be lost,
      // so at least 9 of 19 are required and just the counted ones compared.
      EXPECT_GE(x.iwork[1], decades < 600 ? 19 : 9);
      expect_values(x.sva, x.factor(), exact_values(a), x.iwork[1]);
      // The estimate concerns the matrix with its columns scaled to equal length, so it stays
      // small however strong the grading is.
      if (jobs[0] == 'E' && decades < 600) EXPECT_TRUE(x.statistics[2] >= 1 && x.statistics[2] < 4 * 19);
      if (jobs[4] == 'T') EXPECT_LT(x.statistics[6], x.statistics[5]);
    }
}

// Nothing about its columns tells that values are more than 308 powers of ten apart.
TEST(PreconditionedJacobi, VectorsOfValuesFarApartAreOrthogonal) {
  Matrix a = diagonal(5, 5, {1e100, 1e-150, 1e-50, 1, 1e-150});
  a(0, 1) = 1e100, a(1, 2) = a(2, 3) = 1e50, a(3, 4) = 1e-150;
  const Preconditioned x("CUVNNN", a);
  EXPECT_EQ(x.info, 0);
  EXPECT_LT(orthogonality(x.u), 30);
  EXPECT_LT(orthogonality(x.v), 30);
}

TEST(Jacobi, ANaNShowsAndAnInfinityIsRefused) {
  const ErrorLog log;
  for (const double bad : {NAN, INFINITY})
    for (const int n : {1, 12}) {
      Matrix a = random(12, n);
      a(3, n / 2) = bad;
      log.reports.clear();
      const Preconditioned x("AUVRNN", a);
      Doubles sva(n);
      int info;
      call(dgesvj_, 'G', 'U', 'V', 12, n, a, 12, sva, 0, Matrix(n, n), n, Doubles(24), 24, &info);
      // Only a NaN differs from itself. It must pass into the values of both drivers unreported,
      // while an infinity is refused under the position of A, which is 9 in one argument list and
      // 6 in the other.
      if (bad != bad) EXPECT_TRUE(shows_no_number(x.sva) && shows_no_number(sva) && log.reports.empty());
      else
        EXPECT_TRUE(x.info == -9 && info == -6 &&
                    log.reports == ErrorLog::Reports({{"DGEJSV", 9}, {"DGESVJ", 6}}));
    }
  // A short LDV is reported under the position of V.
  int info;
  call(dgejsv_, 'C', 'N', 'V', 'N', 'N', 'N', 2, 2, 0, 2, 0, 0, 1, 0, 1, 0, 99, 0, &info);
  EXPECT_EQ(info, -14);
}

}  // namespace
