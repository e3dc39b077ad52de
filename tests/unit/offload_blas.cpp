// The level-3 routines on simulated cards, below their size tests. Small integers make every result exact.
#include <cmath>
#include <cstring>

#include "blas/blas.hpp"
#include "blas/thread/offload.hpp"
#include "offload/frame.hpp"
#include "support/coprocessor.hpp"
#include "support/data.hpp"
#include "support/guarded.hpp"
#include "support/no_memory.hpp"

namespace {

using namespace coprocessor;
using blas::OffloadPlan;

// NaN between the columns, and a page that nobody may touch behind the last element.
struct Operand {
  // The last column has no gap behind it, so the guarded page follows the last element directly.
  // With m = 2, n = 3 and gap = 3 the leading dimension is 5, the size 12, and NaN stands at 2 to
  // 4 and 7 to 9. Equal shapes and seeds give equal contents, which is how `c` and `right` start
  // out alike.
  Operand(idx m, idx n, idx gap, unsigned seed) : ld(m + gap), size((n - 1) * ld + m), memory(size) {
    p = memory.hold(integers(size, seed));
    for (idx j = 1; j < n; ++j) std::fill_n(p + j * ld - gap, gap, NAN);
  }
  DMat mat() const { return {p, ld}; }
  // Runs over the gaps as well, so a write between the columns counts as a difference. Two NaN
  // count as equal, which == alone would deny.
  idx differences(const Operand& other) const {
    idx count = 0;
    for (idx i = 0; i < size; ++i)
      count += p[i] != other.p[i] && !(std::isnan(p[i]) && std::isnan(other.p[i]));
    return count;
  }

  // The constructor computes ld, then size, then memory from size. Members are initialized in the
  // order of declaration, so this order must stay.
  idx ld, size;
  Guarded memory;
  double* p;
};

const char* const gemm_worker = "jorv_blas_dgemm_ao_worker";

// One dgemm with its plan. The tile holds the limits for rows, columns and inner dimension; the
// defaults are small so that modest matrices are already cut into several tiles.
struct Product {
  OffloadPlan::Strategy strategy;
  idx m, n, k, granule;
  Op ta = NoTrans, tb = NoTrans;
  double beta = -1;
  idx gap = 3;
  std::array<idx, 3> tile{48, 40, 256};

  // The host's own kernel, which other tests judge, tells what is right.
  void check() const {
    const Operand a(ta == NoTrans ? m : k, ta == NoTrans ? k : m, gap, 1);
    const Operand b(tb == NoTrans ? k : n, tb == NoTrans ? n : k, gap, 2), c(m, n, gap, 3),
        right(m, n, gap, 3);
    // With beta = 0 the old C must not be read. Only `c` becomes NaN, while `right` is computed
    // from its integers.
    if (beta == 0) std::fill_n(c.p, c.size, NAN);
    blas::xdgemm(ta, tb, m, n, k, 2, a.mat(), b.mat(), beta, right.mat());
    const blas::GemmCall g{ta, tb, m, n, k, 2, a.mat(), b.mat(), beta, c.mat()};
    // The driver may decline only after a failure, and then it must have left C as it was: the
    // host starts over from it, and a block already updated would get beta applied twice.
    if (!blas::offload_dgemm(g, {strategy, granule, 0.5, tile[0], tile[1], tile[2]})) {
      EXPECT_TRUE(has_failed());
      blas::xdgemm_call(g);
    }
    EXPECT_EQ(c.differences(right), 0)
        << "strategy " << strategy << ' ' << char(ta) << char(tb) << " beta " << beta;
  }
};

// The order matters, because a Routine is also the index into sided_workers.
enum Routine { Solve, Multiply, Symmetric };
const char* const sided_workers[] = {"jorv_blas_dtrsm_ao_worker", "jorv_blas_dtrmm_ao_worker",
                                     "jorv_blas_dsymm_ao_worker"};

// One call with a triangular or symmetric matrix of the given order. `lines` is the other
// dimension of B or C, the columns for Left and the rows for Right, and it is the one that gets
// divided.
struct Sided {
  Routine routine;
  idx order, lines;
  Side side = Left;
  Uplo uplo = Lower;
  Op trans = NoTrans;
  Diag diag = NonUnit;
  idx gap = 3;

  // The solve undoes a product. The symmetric product takes beta = 0 over NaN for `diag` = Unit.
  void check(bool accepted = true) const {
    const idx m = side == Left ? order : lines, n = side == Left ? lines : order;
    const Operand a(order, order, gap, 1), b(m, n, gap, 2), c(m, n, gap, 3), right(m, n, gap, 3);
    for (idx j = 1; j <= order; ++j) {
      // The triangle that `uplo` does not name becomes NaN, and so does a unit diagonal, since
      // neither may be read.
      for (idx i = 1; i < j; ++i) (uplo == Lower ? a.mat()(i, j) : a.mat()(j, i)) = NAN;
      // Dividing by 2 or -1 is exact in binary, so the solve gives back the very integers it
      // started from.
      a.mat()(j, j) = diag == Unit && routine != Symmetric ? NAN : j % 2 ? 2 : -1;
    }
    const double beta = diag == Unit ? 0 : 3;
    // Host and card versions take the same arguments, so one lambda serves both and the two calls
    // cannot drift apart.
    const auto compute = [&](auto solve, auto multiply, auto symmetric, DMat x) {
      if (routine == Symmetric) return symmetric(side, uplo, m, n, 2, a.mat(), b.mat(), beta, x);
      if (routine == Multiply) return multiply(side, uplo, trans, diag, m, n, 2, a.mat(), x);
      return solve(side, uplo, trans, diag, m, n, 2, a.mat(), x);
    };
    const auto on_host = [&](DMat x) { compute(blas::dtrsm, blas::dtrmm, blas::dsymm, x); };
    // For the solve, `c` becomes half the product and `right` keeps the original integers. Solving
    // with the factor 2 then has to return them, as 2 * 0.5 = 1.
    if (routine == Solve) blas::xdtrmm(side, uplo, trans, diag, m, n, 0.5, a.mat(), c.mat());
    else on_host(right.mat());
    if (routine == Symmetric && beta == 0) std::fill_n(c.p, c.size, NAN);
    const bool done = compute(blas::offload_dtrsm, blas::offload_dtrmm, blas::offload_dsymm, c.mat());
    if (!has_failed()) EXPECT_EQ(done, accepted);
    // As with the product, a call that was declined must have left its operand unchanged for the
    // host.
    if (!done) on_host(c.mat());
    EXPECT_EQ(c.differences(right), 0)
        << sided_workers[routine] << ' ' << char(side) << char(uplo) << char(trans) << char(diag);
  }
};

const Variables most_to_cards{"JORV_ORQ_WORKDIVISION=0.75"}, all_to_cards{"JORV_HOST_WORKDIVISION=0"};
Variables limited(Variables variables, const std::string& memory) {
  variables.push_back("JORV_ORQ_MAX_MEMORY=" + memory);
  return variables;
}

// Cards and threads. With as many cards as threads the drivers compute the host's part too.
constexpr std::pair<int, int> teams[] = {{1, 1}, {1, 2}, {2, 2}, {3, 2}, {2, 5}, {3, 5}};

TEST(OffloadedProduct, IsExactWithEveryStrategyLetterAndTeam) {
  for (const auto& [cards, threads] : teams)
    with_cards({.engines = cards}, threads, cards == 2 ? most_to_cards : limited(most_to_cards, "8M"), [&] {
      for (const auto strategy :
           {OffloadPlan::Simple, OffloadPlan::ColumnStream, OffloadPlan::StreamOfA, OffloadPlan::StreamOfB})
        for (const Op ta : {NoTrans, Trans})
          for (const Op tb : {NoTrans, Trans}) {
            // The column stream is left out for a transposed B.
            if (strategy == OffloadPlan::ColumnStream && tb == Trans) continue;
            counters() = {};
            // An inner dimension of 530 is cut by the tile of 256 into layers of 256, 256 and 18,
            // so blocks of C are updated several times.
            const bool tiled = strategy >= OffloadPlan::StreamOfA;
            Product{strategy, 101, 331, tiled ? 530 : 37, 16, ta, tb, ta == tb ? -1.0 : 0.0}.check();
            // A card needs a thread to drive it, so one card and two threads give at least one
            // task, and three cards with two threads at least two.
            EXPECT_GE(clean_tasks(gemm_worker), std::min(cards, threads));
            // Simple moves its data before and after the task; the other strategies have to move
            // some while it runs. The counter is reset for each product so that this can be told.
            EXPECT_EQ(counters().transfers_during_task > 0, strategy != OffloadPlan::Simple);
          }
    });
}

// Handed over by value to an entry with C linkage, so the order and widths of the fields are part
// of the interface.
struct HostsPlan {
  std::int32_t strategy;
  std::int64_t m, granule, k, tile[3];
  double device_factor;
  void* context;
};
// References stand for the addresses that the entries expect, while the calls below can still pass
// plain values such as 't' or 2.
#define SHAPE const char&, const char&, const idx&, const idx&, const idx&
#define OPERANDS const double&, double*, const idx&, double*, const idx&, const double&, double*, const idx&
using NamedStrategy = int(int, idx, idx, idx, SHAPE, OPERANDS);
extern "C" {
int jorv_blas_gemm_offload(int, SHAPE, HostsPlan, OPERANDS);
NamedStrategy jorv_blas_gemm_offload_simple, jorv_blas_gemm_offload_stream_1d,
    jorv_blas_gemm_offload_stream_2d_anbn, jorv_blas_gemm_offload_stream_2d_atbn;
}

TEST(OffloadedProduct, TakesAHostsOwnPlanOrStrategy) {
  // The position in this table is also the strategy number put into the plan, so the rows must
  // keep the order of OffloadPlan's strategies.
  const struct {
    NamedStrategy* named;
    int tasks;
  } strategies[]{{jorv_blas_gemm_offload_simple, 1},
                 {jorv_blas_gemm_offload_stream_1d, 2},
                 {jorv_blas_gemm_offload_stream_2d_anbn, 9},
                 {jorv_blas_gemm_offload_stream_2d_atbn, 9}};
  with_cards({.engines = 1}, 1, {}, [&] {
    // These entries are called directly, without the dgemm driver around them, so the frame is
    // opened here and stays open for all of them.
    const offload::Frame frame("DGEMM");
    const idx m = 101, n = 90, k = 37;
    for (int s = 0; s < 4; ++s)
      for (const bool planned : {false, true}) {
        const Operand a(k, m, 3, 1), b(k, n, 3, 2), c(m, n, 3, 3), right(m, n, 3, 3);
        blas::xdgemm(Trans, NoTrans, m, n, k, 2, a.mat(), b.mat(), -1, right.mat());
        counters() = {};
        const HostsPlan plan{s, m, 40, k, {48, 40, 256}, 0.5, nullptr};
        if (planned)
          jorv_blas_gemm_offload(1, 't', 'n', m, n, k, plan, 2, a.p, a.ld, b.p, b.ld, -1, c.p, c.ld);
        else strategies[s].named(1, 48, 40, 256, 't', 'n', m, n, k, 2, a.p, a.ld, b.p, b.ld, -1, c.p, c.ld);
        EXPECT_EQ(c.differences(right), 0) << s << planned;
        EXPECT_EQ(clean_tasks(gemm_worker), strategies[s].tasks) << s << planned;
      }
  });
}

TEST(OffloadedProduct, CutsItsTilesAsPlanned) {
  // With tiles of 48 x 40 x 256, 97 rows are 48 + 48 + 1, 81 columns are 40 + 40 + 1, and an inner
  // dimension of 513 is 256 + 256 + 1, so 27 tasks. With 512 the third layer disappears and 18
  // remain. The 2000 lines of the last two cases make 7 tiles of at most 320.
  const struct {
    Product product;
    const char* memory;
    int tasks;
  } cases[] = {{{OffloadPlan::Simple, 7, 64, 32, 16}, "8M", 0},        // no multiple of 8 rows
               {{OffloadPlan::Simple, 64, 31, 32, 32}, "8M", 0},       // less than a granule
               {{OffloadPlan::ColumnStream, 9, 96, 5, 16}, "8M", 3},   // blocks of two granules
               {{OffloadPlan::ColumnStream, 9, 120, 5, 16}, "8M", 5},  // of one and a half
               {{OffloadPlan::ColumnStream, 9, 119, 5, 16}, "8M", 7},  // of one, and the rest on the host
               {{OffloadPlan::ColumnStream, 9, 31, 16, 16}, "8M", 1},  // one granule is not streamed
               {{OffloadPlan::StreamOfA, 97, 81, 513, 16}, "8M", 27},  // 3 x 3 tiles in 3 layers
               {{OffloadPlan::StreamOfA, 48, 400, 9, 16}, "400K", 0},  // no room for a panel of 64
               {{OffloadPlan::StreamOfB, 97, 81, 512, 16}, "8M", 18},
               // A panel has room for 808 lines, so 2000 go in chunks of 640.
               {{OffloadPlan::StreamOfA, 9, 2000, 9, 16, Trans, Trans, 1, 3, {320, 320, 320}}, "6M", 7},
               {{OffloadPlan::StreamOfB, 2000, 16, 9, 16, Trans, Trans, 1, 3, {320, 320, 320}}, "6M", 7}};
  for (const auto& [product, memory, tasks] : cases)
    with_cards({}, 2, limited(all_to_cards, memory), [&] {
      product.check();
      EXPECT_EQ(clean_tasks(gemm_worker), tasks) << product.m << " x " << product.n;
    });
}

TEST(OffloadedProduct, PlansBySize) {
  // The sizes stand on both sides of the limits. With 4096 rows a product may still go whole, with
  // 4097 it is cut in two dimensions. An efficiency of 0.56 holds up to 11519 by 10799, and either
  // 11520 rows or 10800 columns alone raises it to 0.7.
  const struct {
    idx m, n;
    Op ta, tb;
    OffloadPlan::Strategy strategy;
    idx granule;
    double efficiency;
  } cases[] = {{4096, 2048, NoTrans, NoTrans, OffloadPlan::Simple, 128, 0.42},
               {4096, 2049, Trans, NoTrans, OffloadPlan::ColumnStream, 360, 0.455},
               {1, 4096, NoTrans, Trans, OffloadPlan::Simple, 360, 0.455},
               {4097, 1, NoTrans, Trans, OffloadPlan::StreamOfA, 360, 0.56},
               {11519, 10799, Trans, NoTrans, OffloadPlan::StreamOfB, 360, 0.56},
               {11520, 1, Trans, NoTrans, OffloadPlan::StreamOfB, 360, 0.7},
               {1, 10800, NoTrans, NoTrans, OffloadPlan::StreamOfA, 360, 0.7}};
  for (const auto& c : cases) {
    // The operands are empty, so planning must get by with letters and sizes.
    const OffloadPlan plan = blas::offload_plan({c.ta, c.tb, c.m, c.n, 1, 1, {}, {}, 0, {}});
    EXPECT_EQ(std::tuple(plan.strategy, plan.granule, plan.efficiency),
              std::tuple(c.strategy, c.granule, c.efficiency))
        << c.m << " x " << c.n;
  }
}

TEST(OffloadedProduct, GivesTheCardsTheFirstColumnsInWholeGranules) {
  // Shares are rounded up to granules of 32 columns: 0.3 of 1000 is 300 and becomes 320, while 100
  // and 330 become 128 and 352. A share of 0.5 over two cards is 250 each, hence 256 when only one
  // of them has a thread.
  const struct {
    int cards, threads;
    Variables variables;
    int on_cards;
  } cases[] = {{1, 3, {"JORV_ORQ_WORKDIVISION=0.3"}, 320},
               {2, 5, {"JORV_ORQ_0_WORKDIVISION=0.1", "JORV_ORQ_1_WORKDIVISION=0.33"}, 128 + 352},
               {2, 5, {"JORV_ORQ_0_WORKDIVISION=0", "JORV_ORQ_1_WORKDIVISION=0.5"}, 512},
               {1, 1, {"JORV_ORQ_WORKDIVISION=0.5"}, 512},  // no thread is left for the host
               {2, 1, {"JORV_ORQ_WORKDIVISION=0.5"}, 256},  // nor for the second card
               {2, 4, {"JORV_ORQ_WORKDIVISION=0.5", "ORQ_0_OMP_NUM_THREADS=0"}, 256},
               {2, 2, {"ORQ_0_OMP_NUM_THREADS=-30", "JORV_ORQ_WORKDIVISION=nan"}, 1000 - 1000 % 16},
               {1, 4, {}, 0}};  // the host is done before the operands could arrive
  for (const auto& c : cases)
    with_cards({.engines = c.cards, .skip = true}, c.threads, c.variables, [&] {
      constexpr idx m = 8, n = 1000, k = 16;
      const std::vector<double> ones(k * n, 1);
      std::vector<double> result(m * n);
      const blas::GemmCall g{NoTrans, NoTrans,           m, n, k, 1, {ones.data(), m}, {ones.data(), k},
                             1,       {result.data(), m}};
      EXPECT_EQ(blas::offload_dgemm(g, {OffloadPlan::Simple, 32, 0.5}), c.on_cards > 0);
      // The skipped tasks compute nothing, so the columns given to cards come back as NaN and mark
      // the split. The host's columns hold k = 16, a sum of 16 ones. If the call was declined, the
      // zeros must be untouched, as nobody computes them here.
      for (idx i = 0; i < m * n; ++i)
        ASSERT_TRUE(i < m * c.on_cards ? std::isnan(result[i]) : result[i] == (c.on_cards ? k : 0)) << i / m;
    });
}

TEST(OffloadedProduct, GivesAnAbandonedCardNoShare) {
  with_cards({.engines = 2}, 1, all_to_cards, [] {
    // Started by hand, so that a card can be given up before the first product.
    start_cards();
    offload::abandon(1);
    Product{OffloadPlan::Simple, 16, 64, 16, 16}.check();
    EXPECT_EQ(clean_tasks(gemm_worker), 1);
  });
}

TEST(OffloadedSided, IsExactWithEveryLetterAndTeam) {
  for (const auto& [cards, threads] : teams)
    with_cards({.engines = cards}, threads, cards == 3 ? limited(most_to_cards, "8M") : most_to_cards, [&] {
      // The four bits of `letters` run through side, triangle, transposition and diagonal. The
      // symmetric product has no transposition, and there the diagonal bit selects beta.
      for (const Routine routine : {Solve, Multiply, Symmetric})
        for (int letters = 0; letters < 16; ++letters) {
          Sided{routine,
                21,
                1100,
                letters & 1 ? Left : Right,
                letters & 2 ? Upper : Lower,
                letters & 4 ? Trans : NoTrans,
                letters & 8 ? Unit : NonUnit}
              .check();
          EXPECT_EQ(clean_tasks(sided_workers[routine]), std::min(cards, threads));
        }
    });
}

TEST(OffloadedSided, LeavesNoLineToNobody) {
  // Two equal cards take 1536 each, and no thread is the host's.
  with_cards({.engines = 2}, 2, {}, [] {
    // 3073 is 2 * 1536 + 1. The odd line has to be computed without a third task, or the
    // comparison finds it missing.
    Sided{Multiply, 5, 3073}.check();
    EXPECT_EQ(clean_tasks(sided_workers[Multiply]), 2);
  });
}

// Of order 64 a tile has 128 KiB, or 192 with its padding on the right side.
TEST(OffloadedSided, StreamsWhatDoesNotFit) {
  with_cards({}, 2, limited(all_to_cards, "800K"), [] {
    for (const Routine routine : {Solve, Multiply, Symmetric})
      for (const Side side : {Left, Right}) {
        counters() = {};
        // 1801 lines of 64 numbers take about 900 KiB and exceed the limit. They go in 7 tiles of
        // 256 lines, and the 9 lines left over make no task of their own.
        Sided{routine, 64, 7 * 256 + 9, side}.check();
        EXPECT_EQ(clean_tasks(sided_workers[routine]), 7);
        EXPECT_GE(counters().transfers_during_task, 12);
      }
  });
  // The matrix of order 64 takes 32 KiB and one tile 128 KiB, so 160K is just enough for a single
  // slot and 159K makes the driver decline. With one slot the call is accepted, yet no task runs.
  with_cards({}, 2, limited(all_to_cards, "159K"), [] { Sided{Multiply, 64, 600}.check(false); });
  with_cards({}, 2, limited(all_to_cards, "160K"), [] {  // for one slot only
    Sided{Multiply, 64, 600}.check();
    EXPECT_EQ(clean_tasks(sided_workers[Multiply]), 0);
  });
}

// With 64 rows and no gap, a block lies on the card as it does on the host.
const struct {
  const char* name;
  int cards;
  Variables variables;
  // Run again for each fault, so it builds its operands anew and no run starts from the remains of
  // a failed one.
  std::function<void()> run;
} faulty[] = {
    {"Simple", 2, most_to_cards, [] { Product{OffloadPlan::Simple, 19, 70, 20, 16}.check(); }},
    {"ColumnStream", 1, most_to_cards,
     [] { Product{OffloadPlan::ColumnStream, 64, 100, 64, 16, NoTrans, NoTrans, 0, 0}.check(); }},
    {"StreamOfA", 1, limited(all_to_cards, "2M"),
     [] { Product{OffloadPlan::StreamOfA, 50, 45, 300, 16}.check(); }},
    {"StreamOfB", 1, all_to_cards, [] { Product{OffloadPlan::StreamOfB, 50, 45, 300, 16, Trans}.check(); }},
    {"Solve", 1, most_to_cards, [] { Sided{Solve, 64, 400, Left, Lower, NoTrans, NonUnit, 0}.check(); }},
    {"Symmetric", 1, limited(all_to_cards, "544K"),
     [] { Sided{Symmetric, 64, 800, Left, Upper, NoTrans, NonUnit, 0}.check(); }}};

TEST(OffloadedBlas, EndsRightWhicheverCallFails) {
  for (const auto& c : faulty)
    with_cards({.engines = c.cards}, 3, c.variables, [&] {
      SCOPED_TRACE(c.name);
      // The bound shows that the sweep went through the calls of a whole run. Each run ends in
      // check(), which wants the exact result whatever failed.
      EXPECT_GE(sweep_faults(c.run), 2 * 9 + 3);  // the shortest makes nine calls, with three transfers
    });
}

TEST(OffloadedBlas, EndsRightWithoutHostMemory) {
  for (const auto& c : faulty)
    with_cards({.engines = c.cards}, 1, c.variables, [&] {
      // Lives until the run is over, so the drivers meet the refusal wherever they ask for memory.
      // Only the result is judged, not who computed it.
      const NoMemory refused;
      c.run();
    });
}

}  // namespace
