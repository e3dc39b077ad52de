// Divide and conquer for bidiagonal matrices: the explicit form, the compact one, and least squares by it.
#include "serv/services.hpp"
#include "support/bidiagonal.hpp"
#include "support/error_log.hpp"
#include "support/fortran.hpp"
#include "support/threads.hpp"

// Runs LAPACK's divide and conquer routines for bidiagonal matrices through their Fortran
// interface and checks what they return against the input rebuilt from its factors, against each
// other, or against known numbers. Several tests draw their matrices from `cases`, whose names end
// up in the failure message. Form owns the arrays of the compact form and passes them on in one
// fixed order, so that the routine that fills them and the one that applies them agree on the
// layout. The last two tests feed bad input.
extern "C" void dbdsdc_(), dlasd0_(), dlasda_(), dlalsa_(), dlalsd_(), dlasdt_(), dlasd2_(), dlasd3_(),
    dlals0_();

namespace {

using namespace dense;
using fortran::call;
using Doubles = std::vector<double>;
using Integers = std::vector<int>;

// The functions given to Bidiagonal answer for the diagonal with k = 0 and for the off-diagonal
// with k = 1, where a zero cuts the matrix in two after row i. The factor 1e200 makes squares
// overflow unless the routine scales first.
std::vector<std::pair<const char*, Bidiagonal>> cases(int n, int sqre = 0) {
  const Matrix r = random(n, 2, n);
  // Copies of the same seven rows, tied by `glue` alone, have nearly equal singular values. For n
  // = 25 the weak links follow rows 6, 13 and 20.
  const auto glued = [&](double glue) {
    return Bidiagonal(n, [&](int i, int k) { return k && i % 7 == 6 ? glue : r(i % 7 % n, k); }, sqre);
  };
  return {{"random", {n, [&](int i, int k) { return 1e200 * r(i, k); }, sqre}},
          {"ones", {n, [](int, int) { return 1; }, sqre}},
          {"glued by 1e-8", glued(1e-8)},
          {"glued by 1e-15", glued(1e-15)},
          {"last row apart", {n, [&](int i, int k) { return k && i == n - 2 ? 0 : r(i, k) - 2; }, sqre}},
          {"split in the middle", {n, [&](int i, int k) { return k && i == n / 2 - 1 ? 0 : r(i, k); }, sqre}},
          {"zeros in d", {n, [&](int i, int k) { return !k && i % 9 == 0 ? 0 : 2 + r(i, k); }, sqre}},
          {"zero", {n, [](int, int) { return 0; }, sqre}}};
}

// Compares by position, so both lists must be in the same order. The bound follows the largest
// value; for the zero matrix it is 0, and ASSERT_LE still accepts exact zeros.
void expect_close(const Doubles& got, const Doubles& wanted) {
  const double largest = std::ranges::max(wanted);
  for (std::size_t i = 0; i < got.size(); ++i)
    ASSERT_LE(std::abs(got[i] - wanted[i]), 30 * got.size() * epsilon * largest) << i;
}

// With leaf = 25, order 51 gives 51 / 26 = 1 and one level, 52 gives 2 and two levels, 104 gives 4
// and three. Up to 25 there is none.
int levels(int n, int leaf) { return std::bit_width(unsigned(n / (leaf + 1))); }

// The compact form in the layout of dbdsdc, after `skipped` columns.
struct Form {
  int n, leaf, skipped, l = levels(n, leaf);
  // The columns are leaf for U, leaf + 1 for VT, 4 * l for DIFL, DIFR and Z, two for C and S, and
  // 4 * l for POLES and GIVNUM: 69 with leaf = 25 and l = 2. NAN lets an element that was never
  // written show in the results. As the sizes use l, it must be declared first.
  Matrix q{n, skipped + 2 * leaf + 3 + 8 * l, NAN};
  Rectangle<int> iq{n, 3 + 3 * l, -1};

  // Hands over the arguments from U to S, whose order dlasda_ and dlalsa_ share; the caller adds
  // those before and after.
  template <class Call>
  void with_arguments(Call call) {
    const auto at = [&](int column) { return q.data() + n * (skipped + column); };
    const auto whole = [&](int column) { return iq.data() + n * column; };
    const int difl = 2 * leaf + 1, c = difl + 4 * l;
    call(at(0), n, at(leaf), whole(1), at(difl), at(difl + l), at(difl + 3 * l), at(c + 2), whole(2),
         whole(3 + l), n, whole(3), at(c + 2 + 2 * l), at(c), at(c + 1));
  }
  // U' (which = 0) or V of all rows.
  Matrix vectors(int which) {
    // Applied to the identity, the compact factors come out as a full matrix.
    Matrix b = identity(n), bx(n, n);
    int info;
    with_arguments([&](auto... form) {
      call(dlalsa_, which, leaf, n, n, b, n, bx, n, form..., Doubles(n), Integers(3 * n), &info);
    });
    EXPECT_EQ(info, 0);
    return bx;
  }
};

TEST(Divide, TheDriverDecomposesOnAnyTeam) {
  for (const int n : {1, 2, 25, 26, 51, 52, 104, 300})
    for (int turn = 0; const auto& [name, b] : cases(n)) {
      if (n == 300 && turn > 2) break;
      SCOPED_TRACE(testing::Message() << name << ", order " << n);
      const char uplo = ++turn % 2 ? 'L' : 'U';
      use_threads(turn % 3 + 1);
      Bidiagonal x = b, values = b, compact = b;
      Matrix u(n, n, NAN), vt = u;
      // A lower matrix is first rotated into an upper one, and the rotations take two more columns
      // ahead of the form.
      Form form{n, 25, uplo == 'L' ? 4 : 2};
      Integers iwork(8 * n);
      int info[3];
      call(dbdsdc_, uplo, 'I', n, x.d, x.e, u, n, vt, n, 0, 0, Doubles(3 * n * n + 4 * n), iwork, info);
      call(dbdsdc_, uplo, 'N', n, values.d, values.e, 0, 1, 0, 1, 0, 0, Doubles(4 * n), iwork, info + 1);
      call(dbdsdc_, uplo, 'P', n, compact.d, compact.e, 0, 1, 0, 1, form.q, form.iq, Doubles(6 * n), iwork,
           info + 2);
      ASSERT_EQ(Integers(info, info + 3), Integers(3));
      EXPECT_TRUE(std::ranges::is_sorted(x.d, std::greater{}));
      expect_decomposition(uplo == 'U' ? b.upper() : transposed(b.upper()), u, x.d, vt);
      expect_close(values.d, x.d), expect_close(compact.d, x.d);
      if (n == 1) continue;
      EXPECT_EQ(form.iq(n - 1, 0), uplo == 'U');
      if (turn != 2 || n < 25) continue;  // one block, and upper

      u = transposed(form.vectors(0)), vt = transposed(form.vectors(1));
      // The driver sorts by exchanges and notes their partners, counted from 1, while the vectors
      // of the form keep the old order. Undoing them must start at the last: {2, 1, 3} was sorted
      // with partners 3 and 3, and {3, 2, 1} goes back through {3, 1, 2}.
      for (int i = n - 2; i >= 0; --i) std::swap(compact.d[i], compact.d[form.iq(i, 0) - 1]);
      expect_decomposition(b.upper(), u, compact.d, vt);
    }
}

TEST(Divide, TheThreadKeepsItsOwnCount) {
  use_threads(3);
  const int n = 300;
  const int unset = serv::set_num_threads_local(-1);
  // Whether the thread had no count of its own or a count of 2, the driver must leave it as it
  // was.
  for (const int own : {unset, 2}) {
    serv::set_num_threads_local(own);
    Bidiagonal b = cases(n)[0].second;
    int info;
    call(dbdsdc_, 'U', 'I', n, b.d, b.e, Matrix(n, n), n, Matrix(n, n), n, 0, 0, Doubles(3 * n * n + 4 * n),
         Integers(8 * n), &info);
    EXPECT_EQ(serv::set_num_threads_local(-1), own);
  }
  serv::set_num_threads_local(0);
}

TEST(Divide, TheSmallBlocksOfTheCompactFormHoldTheirVectors) {
  const int n = 26;
  for (const double scale : {1, 0}) {
    const Bidiagonal b(n, [&](int i, int k) { return k && i == 12 ? 0 : scale * (2 + i - k); });
    Bidiagonal x = b;
    Form form{n, 25, 2};
    int info;
    call(dbdsdc_, 'U', 'P', n, x.d, x.e, 0, 1, 0, 1, form.q, form.iq, Doubles(6 * n), Integers(8 * n), &info);
    ASSERT_EQ(info, 0);
    for (int i = n - 2; i >= 0; --i) std::swap(x.d[i], x.d[form.iq(i, 0) - 1]);
    const int size = scale ? 13 : 1;
    const auto blocks = [&](int column) {
      // The zero after row 12 leaves two blocks of 13, stored one above the other in the same
      // columns. Element (15, 16) lies in the second block and is read from row 15, column offset
      // 16 % 13 = 3.
      return made_of(n, n,
                     [&](int i, int j) { return i / size == j / size ? form.q(i, column + j % size) : 0; });
    };
    expect_decomposition(b.upper(), blocks(2), x.d, blocks(27));
  }
}

TEST(Divide, BothFormsTakeSmallLeavesAndAnExtraColumn) {
  use_threads(2);
  for (const int n : {3, 4, 9, 317})
    for (const int sqre : {0, 1})
      for (const auto& [name, b] : cases(n, sqre)) {
        SCOPED_TRACE(testing::Message() << name << ", order " << n << " + " << sqre);
        const int m = n + sqre;
        Bidiagonal x = b;
        Matrix u = identity(n), vt = identity(m);
        int info;
        call(dlasd0_, n, sqre, x.d, x.e, u, n, vt, m, 3, Integers(8 * n), Doubles(3 * m * m + 2 * m), &info);
        ASSERT_EQ(info, 0);
        expect_decomposition(b.upper(), u, x.d, vt);
        // Sorting parts the values from their vectors, so it has to follow the check of the
        // decomposition.
        std::ranges::sort(x.d);

        for (const int icompq : {0, 1}) {
          Bidiagonal y = b;
          Form form{m, 3, 0};
          form.with_arguments([&](auto... arrays) {
            call(dlasda_, icompq, 3, n, sqre, y.d, y.e, arrays..., Doubles(n + 5 * m), Integers(7 * n),
                 &info);
          });
          ASSERT_EQ(info, 0);
          // Form::vectors applies square factors of one order, which fits only without the extra
          // column.
          if (icompq == 1 && sqre == 0)
            expect_decomposition(b.upper(), transposed(form.vectors(0)), y.d, transposed(form.vectors(1)));
          std::ranges::sort(y.d);
          expect_close(y.d, x.d);
        }
      }
}

TEST(Divide, TheTree) {
  const auto tree = [](int n) {
    int levels, nodes;
    Integers centre(n), nl(n), nr(n);
    call(dlasdt_, n, &levels, &nodes, centre, nl, nr, 25);
    // The last node is the rightmost one. Order 100 splits at row 51 into 50 and 49 rows, and the
    // 49 split at row 76 into 24 and 24.
    return Integers{levels, nodes, centre[nodes - 1], nl[nodes - 1], nr[nodes - 1]};
  };
  EXPECT_EQ(tree(100), (Integers{2, 3, 76, 24, 24}));
  EXPECT_EQ(tree(52), (Integers{2, 3, 40, 12, 12}));
  EXPECT_EQ(tree(51), (Integers{1, 1, 26, 25, 25}));
  EXPECT_EQ(tree(10), (Integers{0, 1, 6, 5, 4}));
}

TEST(Divide, LeastSquaresGiveTheSolutionOfLeastNorm) {
  use_threads(2);
  for (const int n : {1, 2, 25, 26, 52, 104, 160})
    for (int turn = 0; const auto& [name, b] : cases(n)) {
      SCOPED_TRACE(testing::Message() << name << ", order " << n);
      const char uplo = ++turn % 2 ? 'U' : 'l';
      const int nrhs = 1 + turn % 3, leaf = n == 104 && turn < 3 ? 3 : 25, l = levels(n, leaf);
      Bidiagonal svd = b, x = b;
      Matrix u(n, n), vt(n, n), solution = random(n, nrhs);
      const Matrix given = solution;
      int info, rank;
      call(dbdsdc_, uplo, 'I', n, svd.d, svd.e, u, n, vt, n, 0, 0, Doubles(3 * n * n + 4 * n),
           Integers(8 * n), &info);
      call(dlalsd_, uplo, leaf, n, nrhs, x.d, x.e, solution, n, 1e-3, &rank,
           Doubles(n * (9 + 2 * leaf + 8 * l + nrhs) + (leaf + 1) * (leaf + 1)), Integers(n * (3 * l + 11)),
           &info);
      ASSERT_EQ(info, 0);
      expect_close(x.d, svd.d);
      const auto kept = [&](double value) { return value > 1e-3 * svd.d[0]; };
      EXPECT_EQ(rank, std::ranges::count_if(svd.d, kept));
      const Matrix inverse =
          made_of(n, n, [&](int i, int j) { return i == j && kept(svd.d[i]) ? 1 / svd.d[i] : 0; });
      const Exact wanted = transposed(vt) * (inverse * (transposed(u) * given));
      // Values up to 1e-3 of the largest count as zero, so those kept have a condition number
      // below 1e3, which is the factor in the bound.
      EXPECT_LT(ratio(solution - wanted, 1e3 * n * norm(inverse) * norm(given)), 30);
    }
}

TEST(Divide, WhatIsNoNumberShowsWithoutAReport) {
  const ErrorLog log;
  const int n = 30;
  for (const double bad : {NAN, INFINITY})
    for (const int place : {3, 30, 31, 58})
      for (const char job : {'N', 'I', 'P', 'S'}) {
        // The places 3, 30, 31 and 58 are an early off-diagonal element, d[15], its neighbour
        // e[15], and the last diagonal element d[29].
        Bidiagonal b(n, [&](int i, int k) { return 2 * i + k == place ? bad : 1 + i; });
        Matrix u = identity(n), vt(n, n);
        Form form{n, 25, 2};
        Doubles work(5000);
        Integers iwork(500);
        int info, rank;
        if (job == 'S') call(dlalsd_, 'U', 25, n, 1, b.d, b.e, u, n, -1.0, &rank, work, iwork, &info);
        else call(dbdsdc_, 'U', job, n, b.d, b.e, u, n, vt, n, form.q, form.iq, work, iwork, &info);
        EXPECT_TRUE(info > 0 || (info == 0 && shows_no_number(b.d))) << bad << " " << place << job;
      }
  EXPECT_TRUE(log.reports.empty());
}

TEST(Divide, TheSecondGroupOfChecksWins) {
  const ErrorLog log;
  Integers x(9);
  int info;
  for (const int wrong : {0, 1}) {
    // The first argument to fail is wrong in both rounds, and the second round adds a later one,
    // whose position must replace the earlier in info. Null arrays will do, as the checks come
    // before any use of them.
    call(dlasd0_, -1, 0, 0, 0, 0, 1, 0, 1, 3 - wrong, 0, 0, &info);
    EXPECT_EQ(info, wrong ? -9 : -1);
    call(dlasd2_, 1, 0, 0, x, 0, 0, 0.0, 0.0, 0, 2 - wrong, 0, 2, 0, 0, 2, 0, 2, x, x, x, x, x, &info);
    EXPECT_EQ(info, wrong ? -10 : -2);
    call(dlasd3_, 0, 1, 0, 1 - wrong, 0, 0, 2, 0, 0, 2, 0, 2, 0, 2, 0, 2, x, x, 0, &info);
    EXPECT_EQ(info, wrong ? -4 : -1);
    call(dlals0_, 2, 1, 1, 0, 1 - wrong, 0, 3, 0, 3, x, 0, x, 3, 0, 3, 0, 0, 0, 0, 1, 0.0, 0.0, 0, &info);
    EXPECT_EQ(info, wrong ? -5 : -1);
  }
}

}  // namespace
