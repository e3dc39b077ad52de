// The Cholesky factorizations in full, packed and band storage, and solutions and inverses from them.
#include <gtest/gtest.h>
#include <omp.h>

#include "support/fortran.hpp"
#include "support/progress_log.hpp"
#include "support/stored.hpp"
#include "support/system.hpp"

extern "C" void dpotrf_(), dpotf2_(), dpptrf_(), dpbtrf_(), dpbtf2_(), dpbstf_(), dpstrf_(), dpstf2_(),
    dposv_(), dppsv_(), dpbsv_(), dpotri_(), dpptri_();

namespace {

using namespace dense;
using namespace stored;
using fortran::call;
using Vector = std::vector<double>;
using Steps = std::vector<int>;

int factor(const Layout& l, Vector& a, bool blocked = true) {
  int info = -99;
  if (l.scheme == Full) call(blocked ? dpotrf_ : dpotf2_, l.uplo, l.n, a, l.ld(), &info);
  if (l.scheme == Packed) call(dpptrf_, l.uplo, l.n, a, &info);
  if (l.scheme == Band) call(blocked ? dpbtrf_ : dpbtf2_, l.uplo, l.n, l.kd, a, l.ld(), &info);
  return info;
}

// By a few products, which is enough to meet every entry.
double error_of_factor(const Matrix& a, const Matrix& l) {
  const Matrix x = random(a.n, 3);
  return ratio(a * x - l * (transposed(l) * x), norm(a) * norm(x));
}

TEST(Cholesky, TheFactorGivesTheMatrixBack) {
  for (const Layout& l :
       both({full(1),         full(5),         full(127),      full(128),      full(129),
             full(340),       full(451),       packed(1),      packed(32),     packed(33),
             packed(100),     packed(600),     banded(9, 0),   banded(50, 3),  banded(200, 20),
             banded(200, 64), banded(200, 65), banded(97, 96), banded(40, 70), banded(700, 520)})) {
    const Matrix a = definite(l.n, l.kd);
    for (const int threads : {0, 1, 3}) {
      SCOPED_TRACE(testing::Message() << l << " threads " << threads);
      const ProgressLog log(std::max(threads, 1));
      Vector f = l.store(a);
      EXPECT_EQ(factor(l, f, threads > 0), 0);
      EXPECT_LT(error_of_factor(a, l.lower(f)), 30);
    }
  }
}

// Some programs have such threads, and factor small matrices there.
TEST(Cholesky, SmallOnesNeedLittleStack) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "a sanitizer enlarges every frame";
#endif
  on_stack_of(32 * 1024, [] {
    double a[]{4};
    int info;
    call(dpotrf_, 'L', 1, a, 1, &info);
    EXPECT_EQ(a[0], 2);
  });
}

// Of order 1100 the groups of tiles have several sizes. Inside a region of the host the team is one thread.
TEST(Cholesky, ATeamOfAnySizeGivesTheSameBits) {
  const Matrix a = definite(1100, 1100);
  for (const auto& [uplo, threads] : {std::pair{'U', 2}, {'L', 3}}) {
    const Layout l{Full, uplo, a.n};
    const ProgressLog log(threads);
    Vector first = l.store(a), second = first;
    EXPECT_EQ(factor(l, first), 0);
    const Steps reports = std::exchange(log.steps, {});
    EXPECT_LT(error_of_factor(a, l.lower(first)), 30);
    const int levels = omp_get_max_active_levels();
    omp_set_max_active_levels(0);
    EXPECT_EQ(factor(l, second), 0);
    omp_set_max_active_levels(levels);
    EXPECT_TRUE(l.triangle(first) == l.triangle(second));
    EXPECT_EQ(log.steps, reports);
  }
}

// L has small integers and ones on its diagonal, so nothing rounds.
TEST(Cholesky, ThePivotThatIsNotPositiveIsFoundAndLeftInItsPlace) {
  for (const Layout& l :
       both({full(20), full(150), full(400), packed(20), packed(100), banded(100, 5), banded(100, 70)})) {
    const Matrix r = random(l.n, l.n);
    const Matrix exact =
        band(made_of(l.n, l.n, [&](int i, int j) { return i == j ? 1 : int(1.1 * r(i, j)); }),
             std::min(l.kd, 70), 0);
    const Matrix product(exact * transposed(exact));
    for (const int k : {1, 7, 24, 25, 32, 33, 64, 65, l.n})
      for (const int threads : {1, 3}) {
        if (k > l.n) continue;
        SCOPED_TRACE(testing::Message() << l << " pivot " << k << " threads " << threads);
        const ProgressLog log(threads);
        Matrix a = product;
        a(k - 1, k - 1) -= 1 + k % 2;
        Vector f = l.store(a);
        ASSERT_EQ(factor(l, f), k);
        const Matrix got = l.lower(f), given = band(a, l.n, 0);
        const bool staged = l.scheme == Packed && l.n > 32;  // keeps the whole panel as it was
        const int good = staged ? (k - 1) / 64 * 64 : k - 1;
        EXPECT_TRUE(part(got, 0, 0, good, good) == part(exact, 0, 0, good, good));
        if (!staged) EXPECT_EQ(got(k - 1, k - 1), -(k % 2));
        const int kept = staged ? good : l.n < 128 ? k : std::min(l.n, (k + 23) / 24 * 24), rest = l.n - kept;
        if (staged || (l.scheme == Full && threads == 1))
          EXPECT_TRUE(part(got, kept, kept, rest, rest) == part(given, kept, kept, rest, rest));
      }
  }
}

// Beyond order 3000 the panels are wider than a leaf.
TEST(Cholesky, AWidePackedPanelFailsInItsSecondHalf) {
  for (const Layout& l : both({packed(3001)})) {
    Vector a(l.n * (l.n + 1) / 2);
    for (int i = 0; i < l.n; ++i) a[l.place(i, i)] = 1;
    a[l.uplo == 'U' ? l.place(3, 149) : l.place(149, 3)] = 1;
    EXPECT_EQ(factor(l, a), 150);
  }
}

TEST(Cholesky, ANaNIsNoPivot) {
  for (const Layout& l : {full(20), packed(32), packed(33), banded(100, 64), banded(100, 65)}) {
    Vector a = l.store(definite(l.n, l.kd));
    a[l.place(9, 9)] = NAN;
    EXPECT_EQ(factor(l, a), 10) << l;
    EXPECT_TRUE(std::isnan(a[l.place(9, 9)]));
  }
}

TEST(Cholesky, ProgressIsToldAtTheTunedColumns) {
  const struct {
    Layout layout;
    int threads;
    Steps steps;
  } cases[]{{full(127), 1, {}},
            {full(128), 1, {128}},
            {full(129), 1, {24, 48, 72, 96, 120, 129}},
            {full(129), 2, {72, 96, 120, 129}},  // the block in the corner is below the crossover
            {full(400), 2, {160, 200, 240, 280, 320, 360, 400}},
            {packed(32), 1, {}},
            {packed(33), 1, {33}},
            {packed(100), 2, {64, 100}},
            {banded(100, 64), 1, {}},
            {banded(100, 65), 1, {32, 64, 96, 100}}};
  for (const auto& [l, threads, steps] : cases) {
    const ProgressLog log(threads);
    Vector a = l.store(definite(l.n, l.kd));
    factor(l, a);
    EXPECT_EQ(log.steps, steps) << l << " threads " << threads;
  }
}

// Of 128 threads 93 have a part. Column 101 is zero.
TEST(Cholesky, PackedBlocksFollowTheThreadsHoweverManyHaveAPart) {
  const ProgressLog log(128);
  const Layout l = packed(3001);
  Vector a(l.n * (l.n + 1) / 2);
  for (int j = 0; j < 100; ++j) a[l.place(j, j)] = 1;
  EXPECT_EQ(factor(l, a), 101);
  EXPECT_EQ(log.steps, (Steps{24, 48, 72, 96}));
}

TEST(Cholesky, TheSplitFactorGivesTheMatrixBack) {
  for (const Layout& l : both({banded(1, 3), banded(5, 2), banded(4, 9), banded(30, 0), banded(31, 4)})) {
    const Matrix a = definite(l.n, l.kd);
    Vector f = l.store(a);
    int info = -99;
    call(dpbstf_, l.uplo, l.n, l.kd, f, l.ld(), &info);
    EXPECT_EQ(info, 0) << l;
    const int split = std::min(l.n, (l.n + l.kd) / 2);
    const Matrix both_sides = l.symmetric(f);
    const Matrix s = made_of(l.n, l.n, [&](int i, int j) {
      return (i < split ? i <= j && j < split : j <= i) ? both_sides(i, j) : 0;
    });
    EXPECT_LT(ratio(a - transposed(s) * s, norm(a)), 30) << l;
  }
}

int solve(const Layout& l, Vector& a, Matrix& b) {
  int info = -99;
  if (l.scheme == Full) call(dposv_, l.uplo, l.n, b.n, a, l.ld(), b, b.ld(), &info);
  if (l.scheme == Packed) call(dppsv_, l.uplo, l.n, b.n, a, b, b.ld(), &info);
  if (l.scheme == Band) call(dpbsv_, l.uplo, l.n, l.kd, b.n, a, l.ld(), b, b.ld(), &info);
  return info;
}

TEST(Cholesky, SystemsAreSolved) {
  for (const Layout& l : both({full(1), full(150), packed(2), packed(150), banded(150, 0), banded(150, 13),
                               banded(150, 70), banded(20, 40)}))
    for (const auto& [nrhs, threads] : {std::pair{1, 1}, {13, 1}, {50, 3}}) {
      const ProgressLog log(threads);
      const Matrix a = definite(l.n, l.kd), b = random(l.n, nrhs, 2);
      Vector f = l.store(a);
      Matrix x = b;
      EXPECT_EQ(solve(l, f, x), 0);
      EXPECT_LT(residual(a, x, b), 30) << l << " nrhs " << nrhs;
    }
}

// On two threads the first report of order 1100 comes from the block in the corner, before there is a team.
TEST(Cholesky, NoDriverGoesOnAfterAStop) {
  for (const auto& [l, stop] :
       {std::pair{full(1100), 1}, {full(1100), 9}, {packed(100), 1}, {banded(100, 65), 2}}) {
    int info = -99;
    const ProgressLog log(2, stop);
    call(dpotrf_, 'L', 0, Vector(1), 1, &info);  // connects the handler
    Vector a = l.store(definite(l.n, l.kd));
    Matrix b(l.n, 1, 1);
    EXPECT_EQ(solve(l, a, b), -1025) << l;
    EXPECT_EQ(log.steps.size(), std::size_t(stop));
    EXPECT_TRUE(b == Matrix(l.n, 1, 1));
  }
}

TEST(Cholesky, TheInverseIsOne) {
  for (const Layout& l : both({full(1), full(16), full(17), full(310), packed(1), packed(40)})) {
    const ProgressLog log(3);
    const Matrix a = definite(l.n, l.n), b = random(l.n, 3);
    Vector f = l.store(a);
    factor(l, f);
    Vector singular = f;
    singular[l.place(l.n / 2, l.n / 2)] = 0;
    for (const auto& [array, wanted] : {std::pair{&f, 0}, {&singular, l.n / 2 + 1}}) {
      int info = -99;
      if (l.scheme == Full) call(dpotri_, l.uplo, l.n, *array, l.ld(), &info);
      else call(dpptri_, l.uplo, l.n, *array, &info);
      EXPECT_EQ(info, wanted) << l;
    }
    EXPECT_LT(residual(a, Matrix(l.symmetric(f) * b), b), 30) << l;
  }
}

TEST(PivotedCholesky, FindsTheRank) {
  for (const auto& [n, rank] : {std::pair{1, 1}, {4, 2}, {5, 0}, {200, 150}, {200, 200}})
    for (const Layout& l : both({full(n)}))
      for (const auto routine : {dpstrf_, dpstf2_}) {
        SCOPED_TRACE(testing::Message() << l << " rank " << rank);
        const Matrix root = random(n, rank), a(root * transposed(root));
        Vector f = l.store(a);
        std::vector<int> piv(n);
        int found = -99, info = -99;
        call(routine, l.uplo, n, f, l.ld(), piv, &found, 1e-10, Vector(2 * n), &info);
        EXPECT_EQ(info, rank < n);
        ASSERT_EQ(found, rank);
        const Matrix factor = part(l.lower(f), 0, 0, n, rank);
        for (int j = 1; j < rank; ++j) EXPECT_LE(factor(j, j), factor(j - 1, j - 1));
        const Matrix permuted = made_of(n, n, [&](int i, int j) { return a(piv[i] - 1, piv[j] - 1); });
        EXPECT_LT(ratio(permuted - factor * transposed(factor), n * norm(a)), 30);
      }
}

TEST(PivotedCholesky, TiesGoToTheFirstAndTheToleranceSparesTheFirstPivot) {
  const struct {
    Vector diagonal;
    double tol;
    int rank;
    Steps piv;
  } cases[]{{{1, 1, 1}, -1, 3, {1, 2, 3}},   {{0.25, 1, 4}, 0.5, 2, {3, 2, 1}},
            {{1, 2, 1}, 9, 1, {2, 1, 3}},    {{1, 3e-16, 1}, -1, 2, {1, 3, 2}},
            {{NAN, 1, 1}, -1, 0, {1, 2, 3}}, {{1, NAN, 2}, -1, 2, {3, 1, 2}}};
  for (const auto& c : cases) {
    Steps piv(3);
    int rank = -99, info = -99;
    call(dpstrf_, 'U', 3, diagonal(3, 3, c.diagonal), 3, piv, &rank, c.tol, Vector(6), &info);
    EXPECT_EQ(rank, c.rank);
    EXPECT_EQ(piv, c.piv);
  }
}

}  // namespace
