// Cholesky, LU and QR on simulated cards, with tiles so small that orders near 100 go through every state of
// the scheduler.
#include "lapack/kernel/hybrid/hybrid.hpp"

#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "support/coprocessor.hpp"
#include "support/dense.hpp"
#include "support/fortran.hpp"
#include "support/guarded.hpp"
#include "support/no_memory.hpp"

extern "C" idx jorv_lapack_ao_ilaenv();

namespace {

using namespace coprocessor;
using dense::Matrix;
namespace hybrid = lapack::hybrid;

enum Routine { LowerCholesky, UpperCholesky, Lu, Qr };
constexpr Routine routines[]{LowerCholesky, UpperCholesky, Lu, Qr};
const char* const workers[]{"dpotrf_worker", "dpotrf_worker", "jorv_lapack_dgetrf_worker",
                            "jorv_lapack_dlarfb_worker"};

constexpr hybrid::Tuning small_tiles{.nb = 8,
                                     .quantum = 2,
                                     .front = 3,
                                     .tail = 1,
                                     .bundle_percent = 60,
                                     .lookahead = 1,
                                     .memory_percent = 100};

// NaN in the gaps and in the other triangle, and a page that nobody may touch behind the last element.
struct Problem {
  Problem(Routine routine, int n, int gap = 3, int rows_more = 0)
      : routine(routine), m(n + rows_more), n(n), ld(m + gap), given(dense::random(m, n, n)), memory(n * ld) {
    if (routine <= UpperCholesky)
      given = Matrix(given + dense::transposed(given) + double(n) * dense::identity(n));
  }

  bool stored(int i, int j) const {
    return i < m && (routine == LowerCholesky ? i >= j : routine != UpperCholesky || i <= j);
  }
  char uplo() const { return routine == LowerCholesky ? 'L' : 'U'; }

  void renew() {
    std::vector<double> all =
        dense::made_of(ld, n, [&](int i, int j) { return stored(i, j) ? given(i, j) : NAN; }).entries;
    all.resize(all.size() - (ld - m));
    a = {memory.hold(all), ld};
  }

  // `device` is that of the lockstep, or 0 for the scheduler.
  idx factor(const hybrid::Tuning& tuning = small_tiles, int device = 0) {
    renew();
    const offload::Frame frame("TEST");
    EXPECT_TRUE(frame || has_failed());
    const idx lwork = work.size();
    if (routine == Lu && device) return hybrid::dgetrf_with(device, m, n, a, ipiv.data(), info, tuning.nb);
    if (routine == Lu) return hybrid::dgetrf(m, n, a, ipiv.data(), info, tuning);
    if (routine != Qr) return hybrid::dpotrf(uplo(), n, a, info, tuning);
    if (device) return hybrid::dgeqrf_with(device, m, n, a, tau.data(), work.data(), lwork, info, tuning.nb);
    return hybrid::dgeqrf(m, n, a, tau.data(), work.data(), lwork, info, tuning);
  }

  Matrix result() const {
    int touched = 0;
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < (j < n - 1 ? ld : m); ++i) touched += !stored(i, j) && !std::isnan(a(i + 1, j + 1));
    EXPECT_EQ(touched, 0);
    return dense::made_of(m, n, [&](int i, int j) { return stored(i, j) ? a(i + 1, j + 1) : 0; });
  }

  void expect_factored() {
    const Matrix f = result(), upper = dense::band(dense::part(f, 0, 0, n, n), 0, n);
    Matrix left = routine == UpperCholesky ? dense::transposed(f) : f, wanted = given;
    if (routine == Lu) {
      Matrix by_host = given;
      std::vector<idx> its_pivots(n);
      EXPECT_EQ(info, lapack::dgetrf(m, n, {by_host.data(), m}, its_pivots.data()));
      EXPECT_EQ(ipiv, its_pivots);
      lapack::dlaswp(n, {wanted.data(), m}, 1, n, ipiv.data());
      left = dense::made_of(m, n, [&](int i, int j) { return i > j ? f(i, j) : i == j; });
    } else {
      EXPECT_EQ(info, 0);
      if (routine == Qr)
        lapack::dorgqr(m, n, n, {left.data(), m}, tau.data(), std::vector<double>(n).data(), n);
    }
    EXPECT_LT(dense::ratio(wanted - left * (routine >= Lu ? upper : dense::transposed(left)),
                           m * dense::norm(given)),
              30)
        << workers[routine] << ' ' << uplo();
  }

  // A refusal must leave the matrix as it was.
  bool check(const hybrid::Tuning& tuning = small_tiles, int device = 0) {
    const idx status = factor(tuning, device);
    if (status >= 0) return expect_factored(), true;
    EXPECT_TRUE(result() ==
                dense::made_of(m, n, [&](int i, int j) { return stored(i, j) ? given(i, j) : 0; }))
        << "after status " << status;
    return false;
  }

  const Routine routine;
  const int m, n, ld;
  Matrix given;
  Guarded memory;
  DMat a{};
  idx info = -99;
  std::vector<idx> ipiv = std::vector<idx>(n);
  std::vector<double> tau = std::vector<double>(n), work = std::vector<double>(n);
};

void limit_cards(int kib) {
  for (int card = 1; card <= offload::card_count(); ++card)
    offload::release_pool(card), offload::set_memory_limit(kib, card);
}
// The least limit, in steps of `kib`, with which the cards take part: room for two tile columns.
int least_memory(Problem& p, int kib, const hybrid::Tuning& tuning = small_tiles) {
  for (int limit = kib; limit < 100 * kib; limit += kib) {
    limit_cards(limit);
    p.check(tuning);
    if (clean_tasks(workers[p.routine]) > 0) return limit;
  }
  return ADD_FAILURE() << "no card ever worked", kib;
}

// From cards that are reloaded again and again, over the late zebra, to cards that hold everything at once.
TEST(Hybrid, FactorsWithEveryDistribution) {
  for (const auto& [cards, threads] : {std::pair{1, 1}, {1, 3}, {2, 1}, {2, 4}, {4, 3}})
    with_cards({.engines = cards}, threads, {}, [&] {
      start_cards();
      for (const Routine routine : routines) {
        Problem p(routine, 157, threads % 3);
        if (threads == 3) p.work.resize(100 * p.n);
        const int column = 12, least = least_memory(p, column);
        int tasks = 0;
        for (const int more : {0, 1, 2, 4, 7, 20}) {
          SCOPED_TRACE(testing::Message() << "room for about " << 2 + more << " columns");
          limit_cards(least + more * column);
          hybrid::Tuning tuning = small_tiles;
          tuning.quantum = 1 + more % 4 * 2, tuning.lookahead = more % 3, tuning.front = tuning.lookahead + 2;
          tuning.bundle_percent = more % 2 ? 100 : 30, tuning.tail = 1 + more % 2;
          ++control().setup.seed;
          EXPECT_TRUE(p.check(tuning));
          tasks += clean_tasks(workers[routine]);
        }
        EXPECT_GT(tasks, 2 * cards);  // however slow they are
      }
    });
}

TEST(Hybrid, TakesWhatACardComputed) {
  with_cards({.skip = true}, 2, {}, [] {
    for (const Routine routine : {LowerCholesky, UpperCholesky}) {
      Problem p(routine, 300);
      hybrid::Tuning late = small_tiles;
      late.front = 20, late.lookahead = 0;
      EXPECT_EQ(p.factor(late), 0);
      // The first NaN is on the diagonal of some bundle.
      EXPECT_GT(p.info, 21 * 8);
      EXPECT_EQ(p.info % 16, 9);
    }
  });
}

TEST(Hybrid, CardsWithoutColumnsStayOut) {
  with_cards({.engines = 5}, 3, {}, [] {
    hybrid::Tuning two_columns = small_tiles;
    two_columns.front = 9, two_columns.quantum = 1;
    for (const Routine routine : routines) {
      EXPECT_TRUE(Problem(routine, 100).check(two_columns));
      clean_tasks(workers[routine]);
    }
    two_columns.front = 11;
    EXPECT_EQ(Problem(Lu, 100).factor(two_columns), hybrid::NotShared);
    EXPECT_TRUE(Problem(UpperCholesky, 100).check(two_columns));
    EXPECT_EQ(Problem(Qr, 100, 0, 1).factor(), hybrid::NotShared);
    EXPECT_EQ(Problem(Lu, 100, 0, 1).factor(), hybrid::NotShared);
  });
}

TEST(Hybrid, FinishesWhateverCallFails) {
  for (const Routine routine : routines)
    with_cards({.engines = 2}, 3, {}, [&] {
      start_cards();
      Problem p(routine, 97, routine % 2);
      limit_cards(least_memory(p, 8));
      EXPECT_GT(sweep_faults([&] { p.check(); }, 13), 5);
      start_cards();  // the columns that come back torn are the host's again
      control().setup.fault = Fault::Tear, control().setup.fault_in = "HULBufferRead";
      p.check();
      EXPECT_EQ(counters().faults, 1);
    });
}

TEST(Hybrid, LockstepFactorsAndSurvivesItsCard) {
  for (const Routine routine : {Lu, Qr})
    for (const int threads : {1, 2, 5})
      with_cards({.engines = 2}, threads, {}, [&] {
        start_cards();
        for (const int rows_more : {0, 9}) {
          EXPECT_TRUE(Problem(routine, 123, threads - 1, rows_more).check(small_tiles, 2));
          EXPECT_GT(clean_tasks(workers[routine]), 0);
        }
        Problem p(routine, 45);
        if (threads == 2) EXPECT_GT(sweep_faults([&] { p.check(small_tiles, 1); }, 2), 9);
        limit_cards(1);
        EXPECT_TRUE(p.check(small_tiles, 1));
      });
}

TEST(Hybrid, RefusedHostMemoryLosesNothing) {
  with_cards({}, 2, {}, [] {
    start_cards();
    for (const Routine routine : routines)
      for (int granted = 0; granted < 6; ++granted) {
        static std::atomic<int> left;
        Problem p(routine, 97);
        const NoMemory none;
        left = granted;
        tervam_malloc = [](std::size_t bytes) { return left-- > 0 ? std::malloc(bytes) : nullptr; };
        p.check();
      }
  });
}

// In the first tile, in one of a card, and in the last.
TEST(Hybrid, TellsTheFirstZeroPivotAndTheFirstMinorThatFails) {
  with_cards({.engines = 2}, 3, {}, [] {
    for (const int column : {0, 5, 60, 99}) {
      Problem lu(Lu, 100);
      for (int i = 0; i < 100; ++i) lu.given(i, column) = lu.given(i, 99) = 0;
      EXPECT_TRUE(lu.check());
      EXPECT_EQ(lu.info, column + 1);
      for (const Routine routine : {LowerCholesky, UpperCholesky}) {
        Problem cholesky(routine, 100);
        cholesky.given(column, column) = -1;
        EXPECT_EQ(cholesky.factor(), 0);
        EXPECT_EQ(cholesky.info, column + 1);
      }
    }
    clean_tasks("");
  });
}

std::vector<int> steps;
std::size_t stop_at;

TEST(Hybrid, ReportsColumnsOfTheWholeMatrixAndStops) {
  with_cards({.engines = 2}, 3, {}, [] {
    serv::set_progress([](const int*, const int* step, const char*, int) -> int {
      return steps.push_back(*step), steps.size() == stop_at;
    });
    for (const Routine routine : routines)
      for (const std::size_t stop : {0, 1, 7}) {
        steps.clear(), stop_at = stop;
        const idx status = Problem(routine, 100).factor();
        std::vector<int> due;
        for (int j = 8; routine != Qr && j < 108 && (stop == 0 || due.size() < stop); j += 8)
          due.push_back(std::min(j, 100));
        EXPECT_EQ(steps, due);
        EXPECT_EQ(status, stop && routine != Qr ? lapack::stopped : 0);
        clean_tasks("");
      }
  });
}

TEST(HybridTuning, AnswersFromItsTables) {
  const struct {
    const char* routine;
    idx query, n, threads, cards, answer;
  } cases[]{
      {"DPOTRF", 0, 9000, 8, 1, -1},     {"DPOTRF", 8, 9000, 8, 1, -1},   {"dpotrf", 1, 9000, 8, -1, 240},
      {"DPOTRF", 2, 11999, 8, 1, 2},     {"DPOTRF", 2, 12000, 8, 1, 4},   {"DPOTRF", 2, 10000, 8, 0, 6},
      {"DGETRF", 2, 11000, 12, 2, 6},    {"DGETRF", 2, 11001, 12, 2, 2},  {"DGETRF", 4, 50000, 8, 1, 5},
      {"DGETRF", 4, 50000, 7, 1, 1},     {"DGEQRF", 1, 39001, 8, 1, 128}, {"DGEQRF", 1, 39001, 8, 2, 64},
      {"DGEQRF", 3, 1 << 30, 8, 3, 130}, {"DSYTRF", 1, 9000, 8, 1, 128},  {"D", 7, 9000, 8, 1, 100}};
  for (const auto& c : cases)
    EXPECT_EQ(fortran::call(jorv_lapack_ao_ilaenv, c.query, c.routine, ' ', c.n, c.n, c.threads, c.cards),
              c.answer)
        << &c - cases;
}

}  // namespace
