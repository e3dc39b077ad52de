// The orthogonal factorizations, and their Q applied and formed. Every form is turned into the picture of QR.
#include <gtest/gtest.h>

#include <cfenv>
#include <cstdint>
#include <optional>

#include "base/views.hpp"
#include "support/no_memory.hpp"
#include "support/progress_log.hpp"
#include "support/reflectors.hpp"
#include "support/threads.hpp"
#include "support/with_work.hpp"

extern "C" {
// The empty parameter lists give all these routines one type, so that they fit into tables of
// Routine; number, order and types of the arguments must be right at each call.
void dgeqrf_(), dgeqlf_(), dgelqf_(), dgerqf_(), dgeqr2_(), dgeql2_(), dgelq2_(), dgerq2_(), dgeqp3_(),
    dgeqpf_();
void dormqr_(), dormql_(), dormlq_(), dormrq_(), dorgqr_(), dorgql_(), dorglq_(), dorgrq_();
void dormtr_(), dopmtr_(), dormhr_(), dormbr_(), dorgtr_(), dopgtr_(), dorghr_(), dorgbr_();
void jorv_lapack_dgeqrf_pf(), jorv_lapack_dgeqlf_pf(), jorv_lapack_dgelqf_pf(), jorv_lapack_xdgeqrf_pf(),
    jorv_lapack_xdgeqlf_pf(), jorv_lapack_xdgelqf_pf(), jorv_lapack_dlaqrf(), jorv_lapack_dgeqrf_pfnr(),
    jorv_lapack_ddfirstval(), jorv_lapack_dlarfser();
void jorv_lapack_xdgeqrf(), jorv_lapack_xdormqr(), jorv_lapack_xdormql(), jorv_lapack_xdormlq(),
    jorv_lapack_xdormrq(), jorv_lapack_xdorgqr(), jorv_lapack_xdorgql(), jorv_lapack_xdorglq(),
    jorv_lapack_xdorgrq();
}

namespace {

using namespace dense;
using fortran::call, fortran::with_work;
using Routine = void (*)();

// Both names refer to static members, so what one test leaves there is still there for the next:
// steps is cleared before use, and stop_after is set back to 0.
auto& steps = ProgressLog::steps;
auto& stop_after = ProgressLog::stop_after;

struct Form : Storage {
  Routine factor, unblocked, multiply, generate;
};
const Form forms[]{{storages[0], dgeqrf_, dgeqr2_, dormqr_, dorgqr_},
                   {storages[1], dgeqlf_, dgeql2_, dormql_, dorgql_},
                   {storages[2], dgelqf_, dgelq2_, dormlq_, dorglq_},
                   {storages[3], dgerqf_, dgerq2_, dormrq_, dorgrq_}};

// Both members are in the picture of QR: R on and above the diagonal of v, the tails of the
// reflectors below it without their leading 1, and tau in the order of the columns. So the results
// of all four forms compare directly.
struct Factors {
  Matrix v, tau;
  bool operator==(const Factors&) const = default;

  // The worst column of A - QR, each by its own length.
  double residual(const Matrix& a) const {
    const Exact difference = reflected(v, tau, band(v, 0, v.n)) - a;
    double worst = 0;
    for (int j = 0; j < a.n; ++j) {
      const double one = ratio(part(difference, 0, j, a.m, 1), a.m * norm(part(a, 0, j, a.m, 1)));
      // The negated comparison lets a NaN through, which is recorded as infinity. A NaN kept in
      // worst would be replaced by the next column; infinity stays and fails the caller's bound.
      if (!(one <= worst)) worst = std::isnan(one) ? INFINITY : one;
    }
    return worst;
  }
  // A reflector is orthogonal if tau v'v = 2, or tau = 0.
  double unorthogonality() const {
    long double worst = 0;
    for (int j = 0; j < tau.m; ++j) {
      // The sum starts with the 1 that is not stored. For (3, 4) the tail is 0.5 and tau is 1.6,
      // and 1.6 * (1 + 0.25) = 2.
      long double squares = 1;
      for (int i = j + 1; i < v.m; ++i) squares += (long double)v(i, j) * v(i, j);
      // With tau = 0 the reflector is the identity whatever its tail, so there is nothing to
      // measure.
      if (tau(j, 0) != 0) worst = std::max(worst, std::abs(tau(j, 0) * squares - 2));
    }
    return double(worst / (std::max(1, v.m) * epsilon));
  }
};

// Factors the picture in the storage of the form and turns the result back, so that callers see
// only QR. tau starts as NaN, which exposes an entry that the routine leaves unset.
Factors factored(const Form& form, const Matrix& picture, bool blocked = true) {
  Matrix a = form.from_qr(picture), tau(std::min(a.m, a.n), 1, NAN);
  int info;
  if (blocked) with_work(form.factor, a.m, a.n, a, a.ld(), tau);
  else call(form.unblocked, a.m, a.n, a, a.ld(), tau, std::vector<double>(picture.n), &info);
  return {form.to_qr(a), form.reversed(tau)};
}

TEST(Factorizations, EveryRouteGivesTheSameFactors) {
  for (const auto [m, n] : {std::pair{0, 5},
                            {5, 0},
                            {1, 1},
                            {1, 9},
                            {10, 10},
                            {11, 10},
                            {33, 33},
                            {130, 65},
                            {135, 1400},
                            {15, 60000},
                            {3000, 60},
                            {300, 300}}) {
    const Matrix a = random(m, n);
    const Factors wanted = factored(forms[0], a, false);
    EXPECT_LT(wanted.residual(a), 30);
    EXPECT_LT(wanted.unorthogonality(), 30);
    for (const Form& form : forms)
      for (const int threads : {0, 1, 4}) {
        SCOPED_TRACE(testing::Message() << form.name << ' ' << m << " x " << n << " on " << threads);
        use_threads(std::max(1, threads));
        // A thread count of 0 stands for the unblocked routine on one thread; 1 and 4 run the
        // blocked one.
        const Factors got = factored(form, a, threads > 0);
        EXPECT_LT(ratio(got.v - wanted.v, std::max(m, n) * norm(a)), 30);
        EXPECT_LT(ratio(got.tau - wanted.tau, m * n), 30);
        if (threads > 1) EXPECT_TRUE(got == factored(form, a));
      }
  }
}

TEST(Factorizations, EachColumnIsAccurateWhateverItsScale) {
  use_threads(4);
  for (const auto [m, n] : {std::pair{50, 40}, {2600, 40}}) {
    const Matrix r = random(m, n);
    // The squares of 1e160 and 1e-160 leave the range of double, so a plain sum of squares does
    // not give the length of such a column.
    const double scales[]{1, 1e160, 1e-160, 1e300, 1e-300, 0, 1e-140};
    const Matrix scaled = made_of(m, n, [&](int i, int j) { return r(i, j) * scales[j % 7]; });
    // Neighbours are equal in threes, so 40 columns have rank 14 at most, and elimination leaves
    // rounding errors of the repeated ones.
    const Matrix repeated = made_of(m, n, [&](int i, int j) { return r(i, j / 3); });
    const Matrix blocks = made_of(m, n, [&](int i, int j) { return i / 5 == j / 5 ? r(i, j) : 0; });
    Matrix with_nan = r;
    with_nan(m - 1, 17) = NAN;
    for (const Form& form : forms) {
      SCOPED_TRACE(testing::Message() << form.name << ' ' << m);
      for (const Matrix& a : {scaled, repeated, blocks}) {
        const Factors got = factored(form, a);
        EXPECT_LT(got.residual(a), 30);
        EXPECT_LT(got.unorthogonality(), 30);
      }
      EXPECT_TRUE(factored(form, band(r, 0, n)) == (Factors{band(r, 0, n), Matrix(n, 1)}));
      // The NaN is in the last row of column 17, and the reflector of that column spans the rows
      // from 17 down, so it must reach the diagonal.
      EXPECT_TRUE(std::isnan(factored(form, with_nan).v(17, 17)));
    }
  }
}

TEST(Factorizations, ReportAtTheColumnsOfTheTuning) {
  struct Case {
    // The call is given lwork, must report at the column counts in steps, and must return best in
    // work[0]. The two sizes differ: the LQ of 64 x 90 gets 20 * 64 and reports at 20, 40 and 64,
    // yet names 32 * 64 as best.
    int form, threads, m, n, lwork;
    std::vector<int> steps;
    double best;
  };
  const Case cases[]{{0, 1, 10, 10, 10, {10}, 11},
                     {0, 1, 5000, 30, 999, {8, 16, 24, 30}, 31 * 8},
                     {0, 1, 5000, 12, 24, {2, 4, 12}, 13 * 8},
                     {0, 2, 50, 50, 50, {50, 50}, 50 * 8 + 2 * 2 * 64},
                     {0, 2, 400, 20, 20, {8, 16, 20, 20}, 20 * 8 + 2 * 2 * 64},
                     {0, 2, 20, 190, 190, {8, 16, 24, 20}, 20 * 8 + 2 * 2 * 64},
                     {1, 4, 100, 100, 3200, {32, 64, 96, 100}, 3200},
                     {2, 1, 64, 90, 20 * 64, {20, 40, 64}, 32 * 64},
                     {3, 1, 30, 30, 30, {30}, 30}};
  for (const Case& c : cases) {
    use_threads(c.threads);
    std::vector<double> work(c.lwork), tau(c.n);
    int info;
    steps.clear();
    call(forms[c.form].factor, c.m, c.n, random(c.m, c.n), c.m, tau, work, c.lwork, &info);
    EXPECT_EQ(steps, c.steps);
    EXPECT_EQ(work[0], c.best) << c.m << " x " << c.n;
  }
  // A driver does not go on with half a factor.
  int info;
  // Nonzero entries of jpvt fix columns, and dgeqp3 factors these first by an ordinary QR. With
  // all 20 fixed, a stop at the first report falls into that part. The length 61 is the least
  // allowed, 3 * 20 + 1.
  steps.clear(), stop_after = 1;
  call(dgeqp3_, 20, 20, random(20, 20), 20, std::vector<int>(20, 1), Matrix(20, 1), Matrix(61, 1), 61, &info);
  stop_after = 0;
  EXPECT_EQ(info, -1025);
}

// run(m, n, A, tau, T) factors a panel whose picture is rows x columns.
template <class Run>
void expect_panel(const Form& form, int rows, int columns, Run run) {
  SCOPED_TRACE(testing::Message() << form.name << ' ' << rows << " x " << columns);
  const Matrix picture = random(rows, columns), c = random(rows, 2);
  Matrix a = form.from_qr(picture), tau(columns, 1, NAN), t(columns, columns, NAN);
  run(idx{a.m}, idx{a.n}, a, tau, t);
  // A panel wider than high has only as many reflectors as rows. For 11 x 30, 11 of the 30 entries
  // of tau count, and they come first only once reversed has put them in the order of QR.
  const int k = std::min(rows, columns);
  const Factors got{form.to_qr(a), part(form.reversed(tau), 0, 0, k, 1)};
  EXPECT_LT(got.residual(picture), 30);
  const Matrix v = made_of(rows, k, [&](int i, int j) { return i > j ? got.v(i, j) : i == j; });
  const Matrix upper = band(part(form.reversed(t), 0, 0, k, k), 0, k);
  // The product of the reflectors is I - V T V', so T is right if this agrees with what v and tau
  // alone make of c.
  EXPECT_LT(ratio(c - v * (upper * (transposed(v) * c)) - reflected(got.v, got.tau, c), rows * norm(c)), 30);
}

TEST(Factorizations, APanelComesWithItsTriangularFactor) {
  const Routine panels[]{jorv_lapack_dgeqrf_pf, jorv_lapack_dgeqlf_pf, jorv_lapack_dgelqf_pf};
  for (const auto [rows, columns, threads] :
       {std::tuple{4, 2, 2}, {20, 20, 1}, {11, 30, 1}, {400, 100, 8}, {1100, 140, 2}, {4100, 19, 8}})
    for (int f = 0; f < 3; ++f) {
      use_threads(threads);
      const Matrix work(columns, threads);
      expect_panel(forms[f], rows, columns, [&](idx m, idx n, Matrix& a, Matrix& tau, Matrix& t) {
        idx info = 1;
        if (f == 0) call(panels[f], m, n, a, m, tau, t, idx{t.m}, work, 1e-30, &info);
        else call(panels[f], m, n, a, m, tau, t, idx{t.m}, work, idx{work.m * work.n}, &info);
        EXPECT_EQ(info, 0);
      });
    }
}

TEST(Factorizations, PanelsOnOneThreadDoWithoutMemory) {
  use_threads(1);
  for (const auto [rows, columns] : {std::pair{50, 37}, {11, 30}})
    for (const bool refused : {false, true}) {
      // The guard lives in the optional until the end of the pass, so the same four calls run once
      // without it and once under it.
      std::optional<NoMemory> no_memory;
      if (refused) no_memory.emplace();
      const auto expect = [&](int f, Routine routine, const auto&... last) {
        expect_panel(forms[f], rows, columns, [&](idx m, idx n, Matrix& a, Matrix& tau, Matrix& t) {
          call(routine, m, n, a, m, tau, t, idx{t.m}, last...);
        });
      };
      idx flag;
      expect(0, jorv_lapack_xdgeqrf_pf, 0.0);
      expect(0, jorv_lapack_dlaqrf, Matrix(), idx{0});
      expect(1, jorv_lapack_xdgeqlf_pf, &flag);
      expect(2, jorv_lapack_xdgelqf_pf, Matrix(columns, 1));
    }
}

// The reflector of (3, 4, 0) has tau = 1.6, and its tail is an eighth of (4, 0).
TEST(Factorizations, AHostCanTakeTheStepsOfAPanel) {
  // a holds the columns (1, 4, 0) and (5, 10, 7), the tail of the first not yet scaled; y holds
  // the scale 1/8 and the product 4 * 10 of that tail with the second column.
  std::vector<double> a{1, 4, 0, 5, 10, 7}, y{0.125, 4 * 10};
  // The whole product is 5 + 40 / 8 = 10, and 1.6 times it is 16, so the top entry becomes 5 - 16
  // = -11.
  call(jorv_lapack_ddfirstval, idx{1}, &y[1], &a[3], idx{3}, 0.125, 1.6);
  // These calls get no tau, so the 16 must already stand in y, and the step above has to come
  // first. One row gives 4 / 8 = 0.5 and 10 - 0.5 * 16 = 2, the other 0 and 7.
  call(jorv_lapack_dlarfser, idx{0}, idx{1}, a, idx{2}, idx{3}, y, idx{1}, idx{1});
  call(jorv_lapack_dlarfser, idx{0}, idx{1}, &a[1], idx{2}, idx{3}, y, idx{2}, idx{2});
  EXPECT_EQ(a, (std::vector<double>{1, 0.5, 0, -11, 2, 7}));
}

// Whatever threads there are, and with the least work area.
TEST(Twins, GiveTheBitsOfOneThread) {
  const Routine multiply[]{jorv_lapack_xdormqr, jorv_lapack_xdormql, jorv_lapack_xdormlq,
                           jorv_lapack_xdormrq};
  const Routine generate[]{jorv_lapack_xdorgqr, jorv_lapack_xdorgql, jorv_lapack_xdorglq,
                           jorv_lapack_xdorgrq};
  const int rows = 2100, columns = 40;
  const idx m = rows, n = columns;
  const Matrix given = random(rows, columns), work(columns, 1);
  idx info;
  for (int f = 0; f < 4; ++f) {
    SCOPED_TRACE(forms[f].name);
    use_threads(1);
    // The results on one thread are the reference, so they must all be made before use_threads(4).
    const Factors factors = factored(forms[f], given);
    const Matrix v = forms[f].from_qr(factors.v), tau = forms[f].reversed(factors.tau);
    Matrix c = given, q = v, twins_c = c, twins_q = q;
    with_work(forms[f].multiply, 'L', 'T', rows, columns, columns, v, v.m, tau, c, rows);
    with_work(forms[f].generate, q.m, q.n, columns, q, q.m, tau);
    Factors without_t{given, tau}, twins = without_t;
    if (f == 0) call(jorv_lapack_dgeqrf_pfnr, m, n, without_t.v, m, without_t.tau, work, n);
    use_threads(4);
    if (f == 0) call(jorv_lapack_xdgeqrf, m, n, twins.v, m, twins.tau, work, n, &info);
    call(multiply[f], 'L', 'T', m, n, n, v, idx{v.m}, tau, twins_c, m, work, n, &info);
    call(generate[f], idx{q.m}, idx{q.n}, n, twins_q, idx{q.m}, tau, work, n, &info);
    EXPECT_TRUE(twins_c == c);
    EXPECT_TRUE(twins_q == q);
    EXPECT_TRUE(f > 0 || (twins == factors && without_t == factors));
  }
}

TEST(Q, IsAppliedFromBothSidesBothWays) {
  for (const auto [n, k, length] : {std::tuple{1, 1, 1},
                                    {9, 0, 3},
                                    {70, 70, 1},
                                    {50, 30, 4},
                                    {33, 33, 11},
                                    {80, 70, 600},
                                    {2600, 40, 20}}) {
    const RandomReflectors h(n, k);
    const Matrix c = random(n, length), qc(reflected(h.v, h.tau, c));
    for (const Form& form : forms)
      for (const int threads : {1, 4})
        for (const bool back : {false, true}) {
          SCOPED_TRACE(testing::Message()
                       << form.name << ' ' << n << ' ' << k << ' ' << length << " on " << threads);
          use_threads(threads);
          const Matrix v = form.from_qr(h.v), tau = form.reversed(h.tau),
                       wanted = form.reversed(back ? c : qc);
          Matrix left = form.reversed(back ? qc : c), right = transposed(left);
          // Rowwise forms hold the transpose of the picture's Q, so the letters change places for
          // them, and once more for the way back: QR forward takes 'N', LQ forward 'T', LQ back
          // 'N'.
          const bool plain = form.columnwise != back;
          with_work(form.multiply, 'L', plain ? 'N' : 'T', n, length, k, v, v.ld(), tau, left, n);
          // From the right everything is transposed, (Q C)' = C' Q', so the letter is the opposite
          // of the one above.
          with_work(form.multiply, 'R', plain ? 'T' : 'N', length, n, k, v, v.ld(), tau, right, length);
          EXPECT_LT(ratio(left - wanted, n * norm(c)), 30);
          EXPECT_LT(ratio(transposed(right) - wanted, n * norm(c)), 30);
        }
  }
}

TEST(Q, TakesThePlaceOfItsReflectors) {
  for (const auto [m, n, k] :
       {std::tuple{1, 1, 1}, {40, 30, 0}, {11, 10, 7}, {33, 33, 33}, {190, 170, 101}, {2100, 40, 37}}) {
    const RandomReflectors h(m, k);
    // Q applied to the first n columns of the identity gives the first n columns of Q.
    const Exact wanted = reflected(h.v, h.tau, diagonal(m, n, std::vector<double>(n, 1)));
    for (const Form& form : forms)
      for (const int threads : {1, 4}) {
        use_threads(threads);
        // The columns from k on must be built from the reflectors alone; NaN in them shows if they
        // are read.
        Matrix a = form.from_qr(made_of(m, n, [&](int i, int j) { return j < k ? h.v(i, j) : NAN; }));
        with_work(form.generate, a.m, a.n, k, a, a.m, form.reversed(h.tau));
        EXPECT_LT(ratio(form.to_qr(a) - wanted, m), 30) << form.name << ' ' << m << " on " << threads;
      }
  }
}

// Reflectors on the positions first + 1 to last, counted from 0, as a reduction of order n leaves them.
struct Reduction {
  int n;
  Matrix a, tau, q;

  // What is not a reflector stays NaN in a and tau, so that reading outside the range is noticed.
  // q is the identity but for the rows and columns first + 1 to last; with first = last it is the
  // identity altogether.
  Reduction(int n, int first, int last) : n(n), a(n, n, NAN), tau(n, 1, NAN), q(identity(n)) {
    const int k = last - first;
    const RandomReflectors h(k, k);
    Matrix inner = h.v;
    with_work(dorgqr_, k, k, k, inner, inner.ld(), h.tau);
    // Reflector j lies in column first + j and begins one row below the diagonal: with first = 3,
    // reflector 0 is in column 3 from row 4 on.
    for (int j = 0; j < k; ++j) {
      tau(first + j, 0) = h.tau(j, 0);
      for (int i = 0; i < k; ++i)
        a(first + 1 + i, first + j) = h.v(i, j), q(first + 1 + i, first + 1 + j) = inner(i, j);
    }
  }

  // multiply(side, trans, C) against a Q.
  template <class Multiply>
  static void expect_products(const Matrix& q, Multiply multiply) {
    for (const int length : {2, 7})
      for (const char trans : {'N', 'T'}) {
        const Matrix c = random(q.m, length), op = trans == 'N' ? q : transposed(q);
        Matrix left = c, right = transposed(c);
        multiply('L', trans, left), multiply('R', trans, right);
        EXPECT_LT(ratio(left - op * c, q.m * norm(c)), 30) << trans;
        EXPECT_LT(ratio(transposed(right) - transposed(op) * c, q.m * norm(c)), 30) << trans;
      }
  }
};

TEST(Reductions, Tridiagonal) {
  for (const int n : {1, 2, 5, 400})
    for (const char uplo : {'L', 'U'}) {
      SCOPED_TRACE(testing::Message() << n << uplo);
      const Reduction r(n, 0, n - 1);
      // The case 'U' is the case 'L' with rows and columns in reverse order, so one Reduction
      // serves both letters.
      const Storage& form = storages[uplo == 'U'];
      const Matrix a = form.reversed(r.a), tau = form.reversed(part(r.tau, 0, 0, n - 1, 1)),
                   q = form.reversed(r.q);
      // dopgtr needs n - 1 entries, and dopmtr as many as C has columns from the left or rows from
      // the right, here 7 at most.
      std::vector<double> packed, work(std::max(n, 7));
      for (int j = 0; j < n; ++j)
        for (int i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) packed.push_back(a(i, j));
      int info;
      Matrix full = a, unpacked(n, n, NAN);
      with_work(dorgtr_, uplo, n, full, n, tau);
      call(dopgtr_, uplo, n, packed, tau, unpacked, n, work, &info);
      EXPECT_LT(ratio(full - q, n), 30);
      EXPECT_LT(ratio(unpacked - q, n), 30);
      r.expect_products(q, [&](char side, char trans, Matrix& c) {
        with_work(dormtr_, side, uplo, trans, c.m, c.n, a, n, tau, c, c.m);
      });
      r.expect_products(q, [&](char side, char trans, Matrix& c) {
        call(dopmtr_, side, uplo, trans, c.m, c.n, packed, tau, c, c.m, work, &info);
      });
    }
}

TEST(Reductions, Hessenberg) {
  for (const auto [n, ilo, ihi] : {std::tuple{1, 1, 1}, {6, 3, 3}, {6, 1, 6}, {60, 4, 55}}) {
    // ilo and ihi count from 1, first and last from 0: 4 and 55 become 3 and 54, which makes 51
    // reflectors, and 3 and 3 make none.
    const Reduction r(n, ilo - 1, ihi - 1);
    Matrix q = r.a;
    with_work(dorghr_, n, ilo, ihi, q, n, r.tau);
    EXPECT_LT(ratio(q - r.q, n), 30);
    r.expect_products(r.q, [&](char side, char trans, Matrix& c) {
      with_work(dormhr_, side, trans, c.m, c.n, ilo, ihi, r.a, n, r.tau, c, c.m);
    });
  }
}

// The reflectors stand one off unless the other dimension k of the reduced matrix is the shorter one; of a
// square matrix, those of P do.
TEST(Reductions, Bidiagonal) {
  for (const auto [n, k] : {std::pair{1, 1}, {1, 3}, {40, 40}, {40, 50}, {40, 25}})
    for (const char vect : {'Q', 'P'}) {
      SCOPED_TRACE(testing::Message() << n << ' ' << k << vect);
      Reduction r(n, 0, n - 1);
      // With 40 and 25 both letters come here, with 40 and 50 neither, with 40 and 40 only 'Q'. a,
      // tau and q are replaced together, since they must describe the same reflectors.
      if (vect == 'Q' ? n >= k : n > k) {
        const RandomReflectors h(n, k);
        r.a = made_of(n, n, [&](int i, int j) { return j < k ? h.v(i, j) : NAN; }), r.tau = h.tau,
        r.q = Matrix(h.product());
      }
      // The reflectors of P lie in rows, hence the transposition. dorgbr forms the transpose of P,
      // so its result is turned back before it is compared.
      const Matrix a = vect == 'Q' ? r.a : transposed(r.a);
      Matrix q = a;
      with_work(dorgbr_, vect, n, n, k, q, n, r.tau);
      EXPECT_LT(ratio((vect == 'Q' ? q : transposed(q)) - r.q, n), 30);
      r.expect_products(r.q, [&](char side, char trans, Matrix& c) {
        // For 'N' dormbr applies P itself, not the transpose that dorgbr forms, so trans is handed
        // on unchanged for both letters.
        with_work(dormbr_, vect, side, trans, c.m, c.n, k, a, n, r.tau, c, c.m);
      });
    }
}

TEST(Pivoting, NoLaterColumnIsLongerThanThePivot) {
  use_threads(4);
  const int n = 150;
  const Matrix r = random(n + 20, n);
  // Columns of equal length, whose lengths then shrink fast.
  const Matrix triangle =
      made_of(n, n, [](int i, int j) { return i > j ? 0 : std::pow(0.8, i) * (i == j ? 1 : -0.6); });
  // The columns agree to about nine digits. The first step leaves about 1e-18 of a squared length,
  // less than the rounding of double, so the new lengths cannot be had by subtraction.
  const Matrix parallel = made_of(r.m, n, [&](int i, int j) { return 1 + 1e-9 * r(i, j); });
  // The upper half of a product of two columns overflows, and the lower half takes it back.
  const Matrix halves = made_of(11000, 20, [&](int i, int j) {
    // r is 170 x 150. The row index wraps at 170 and each wrap moves one column on, so the last
    // column read is 19 + 64 = 83.
    return 2e152 * (3 + (i < 5500 ? 0.3 : -0.3) * (1 + 0.1 * j) + 0.02 * r(i % r.m, j + i / r.m));
  });
  // Behind the third step rounding errors are all that is left, with few different magnitudes.
  const Matrix three = random(11000, 3),
               copies = made_of(three.m, 20, [&](int i, int j) { return three(i, j % 3); });
  for (const Matrix& a : {r, random(140, 200), random(3, 5), parallel, triangle, halves, copies,
                          Matrix(random(n, n / 2) * random(n / 2, n, 2))})
    for (const int fixed : {0, 2})
      for (const bool blocked : {true, false}) {
        SCOPED_TRACE(testing::Message() << a(0, 0) << ' ' << a.m << ' ' << fixed << ' ' << blocked);
        Factors got{a, Matrix(std::min(a.m, a.n), 1)};
        std::vector<int> jpvt(a.n);
        // What fixes a column is that its entry is not 0, so 7 and -1 do the same for columns 3
        // and 5.
        if (fixed) jpvt[2] = 7, jpvt[4] = -1;
        std::vector<double> work(3 * a.n + blocked);
        int info;
        // The flags stay set until cleared, so those raised while the matrices were made must not
        // be counted against the routine.
        std::feclearexcept(FE_ALL_EXCEPT);
        if (blocked) call(dgeqp3_, a.m, a.n, got.v, a.m, jpvt, got.tau, work, int(work.size()), &info);
        else call(dgeqpf_, a.m, a.n, got.v, a.m, jpvt, got.tau, work, &info);
        if (!fixed) EXPECT_FALSE(std::fetestexcept(FE_OVERFLOW | FE_INVALID | FE_DIVBYZERO));
        EXPECT_TRUE(!fixed || (jpvt[0] == 3 && jpvt[1] == 5));
        EXPECT_LT(got.residual(made_of(a.m, a.n, [&](int i, int j) { return a(i, jpvt[j] - 1); })), 30);
        // unorthogonality divides by the number of rows and a.m undoes this, so the bound is 50
        // epsilon however tall the matrix is.
        EXPECT_LT(a.m * got.unorthogonality(), 50);
        int longer = 0;
        for (int j = fixed; j < a.n; ++j) {
          long double squares = 0;
          // Going up from the last row of R in column j, squares becomes the squared length the
          // column had before step k, which the pivot of that step must reach but for 1e-6. The
          // negated comparison counts a NaN as a failure too.
          for (int k = std::min(j, a.m - 1); k >= fixed; --k) {
            squares += (long double)got.v(k, j) * got.v(k, j);
            longer += !(std::abs(got.v(k, k)) >= (1 - 1e-6) * std::sqrt(squares));
          }
        }
        EXPECT_EQ(longer, 0);
        std::ranges::sort(jpvt);
        EXPECT_EQ(std::ranges::adjacent_find(jpvt), jpvt.end());
      }
}

TEST(Pivoting, TallMatricesHaveTheSameBitsForAnyTeam) {
  const Matrix a = random(11000, 20);
  // Each call starts from a fresh copy of a and from a jpvt of zeros, so only the number of
  // threads differs.
  const auto factors = [&](int threads) {
    use_threads(threads);
    Factors got{a, Matrix(a.n, 1)};
    std::vector<int> jpvt(a.n);
    std::vector<double> work(3 * a.n + 1);
    int info;
    call(dgeqp3_, a.m, a.n, got.v, a.m, jpvt, got.tau, work, int(work.size()), &info);
    return got;
  };
  const Factors alone = factors(1);
  for (const int threads : {3, 8}) EXPECT_TRUE(factors(threads) == alone) << threads;
}

}  // namespace
