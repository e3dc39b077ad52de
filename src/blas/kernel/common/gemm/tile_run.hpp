// The kernel of the sets with wide vectors: tiles of one shape, one below the other. While their sums run
// they ask for what is needed next, a little at a time: many requests at once would hold up the loads of the
// tile itself.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// How the products of a tile enter C. A beta of 0 does not let C be read.
struct IntoC {
  double beta;  // C := beta C + factor sum, each of the two rounded
  double factor = 1;
  bool chained = false;  // instead, one chain goes on from beta C
  double zero = 0;       // stands for beta C when beta is 0; -0 leaves a sum its sign
};

// Lines of the caller's operands that are read next. A tile asks for eight of them, a line of the cache a
// step.
struct Upcoming {
  Lines from{};
  idx lines = 0;

  INLINE idx tiles() const { return (lines + 7) / 8; }
  INLINE Lines take(idx tiles) {
    const Lines taken = from;
    from = from.from(8 * tiles, 0), lines -= 8 * tiles;
    return taken;
  }
};

struct TileRun {
  idx tiles, k;
  Lines a, b;
  idx a_apart;  // from one panel to the next
  Upcoming upcoming;
  IntoC into;
  DMat c;
  idx rows, columns;     // that C has under each tile
  const double* next_c;  // where the tile after the last one is likely to lie
};

// Two packed panels; any lines that lie side by side; B along the caller's columns.
enum class Reading { Packed, Across, Along };

template <int H, int W>
INLINE void scale(Tile<H, W>& t, double factor) {
#pragma clang loop unroll(full)
  for (auto& column : t.sum)
    for (auto& sum : column) sum *= factor;
}

// A tile asks for C a column in four steps, just in time: what comes a whole tile early has left the first
// cache again, and that costs a large product 1 to 2 %. A short tile is over before its own would arrive, so
// it asks for the next tile's; a very short one for rows further down, all at once, which is up to a third
// faster for a large C.
template <int H, int W>
class RequestsForC {
 public:
  INLINE RequestsForC(idx k, DMat c, idx columns, const double* next_tile)
      : tile_{next_tile, c.ld}, columns_(columns), first_step_(k) {
    constexpr idx lead = 2400 * Set::lanes / (H * W);  // the steps of some 1200 cycles
    if (k >= lead) tile_.p = c.p, first_step_ = round_down(k - lead, 4);
    else if (k >= 32) first_step_ = 0;
    else if (H >= 8)
      for (int j = 0; j < W; ++j)
        for (int i = 0; i < H; i += 8) __builtin_prefetch(c.p + j * c.ld + i + 160);
  }

  INLINE void ask(idx l) const {
    const std::size_t j = std::size_t(l - first_step_) / 4;  // huge before the first step
    if (H < 8 || j >= std::size_t(columns_)) return;
    const double* const column = tile_.p + j * tile_.ld;
    for (int i = 0; i < H; i += 8) __builtin_prefetch(column + i);
    __builtin_prefetch(column + H - 1);
  }

 private:
  CMat tile_;
  idx columns_, first_step_;
};

// A function for each shape and reading: several such loops in one make clang spill sums.
template <Panel P, Panel Q, Chains Order, Reading How>
[[gnu::noinline]] void multiply_tiles(const TileRun& run) {
  constexpr int H = P.used, W = Q.used;
  const idx rows = min<idx>(max<idx>(run.rows, P.least), H),
            columns = min<idx>(max<idx>(run.columns, Q.least), W);
  const idx k = run.k;
  const Lines b = run.b;
  Lines a = run.a;
  DMat c = run.c;
  Upcoming upcoming = run.upcoming;
  // The next packed panel of B comes from the third cache, as slowly as these tiles allow.
  const char* next_b = reinterpret_cast<const char*>(b.p + W * k);
  const idx pace = min<idx>(4 * W * 8 / unsigned(run.tiles) + 1, 64);  // bytes in four steps
  for (idx left = run.tiles; left > 0; --left, a.p += run.a_apart, c.p += H) {
    asm("" : "+r"(c.p), "+r"(c.ld));  // or each address in the tile gets a counter of its own, on the stack
    Tile<H, W> t{};
    if (run.into.chained && run.into.beta != 0) {
      t = read<H, W>(c, rows, columns);
      scale(t, run.into.beta);
    }

    const RequestsForC<H, W> requests(k, c, columns, left > 1 ? c.p + H : run.next_c);
    if constexpr (How == Reading::Packed) {
      // A comes from the second cache, and so does B the first time.
      multiply_in_chains<Order>(t, k, a.p, H, b.p, W, 1, [&](idx l) INLINED {
        for (int i = 0; i < 4 * H; i += 8) __builtin_prefetch(a.p + l * H + i + 128);
        for (int i = 0; i < 4 * W; i += 8) __builtin_prefetch(b.p + l * W + i + 96);
        __builtin_prefetch(next_b, 0, 2);
        next_b += pace;
        requests.ask(l);
      });
    } else {
      // In either layout eight neighbours share a line of the cache.
      Lines ahead = upcoming.lines > 0 ? upcoming.take(1) : Lines{b.p, 0, true};
      const idx eight_steps = ahead.across ? 8 * ahead.ld : 8;
      idx on = 4 * ahead.ld;
      const auto ask = [&](idx l) INLINED {
        for (int q = 0; q < 4; ++q) __builtin_prefetch(ahead.p + 7 + q * ahead.ld, 0, 2);
        ahead.p += on, on = eight_steps - on;
        requests.ask(l);
      };
      if constexpr (How == Reading::Across) multiply_in_chains<Order>(t, k, a.p, a.ld, b.p, b.ld, 1, ask);
      else multiply_in_chains<Order>(t, k, a.p, P.width, b.p, 1, b.ld, ask);
    }

    asm("" : "+r"(c.p), "+r"(c.ld));
    const double beta = run.into.beta;
    if (run.into.factor != 1) scale(t, run.into.factor);
    if (run.into.chained) write(t, rows, columns, c, [](auto, auto sum) { return sum; });
    else if (beta == 0)
      write(t, rows, columns, c, [zero = run.into.zero](auto, auto sum) { return zero + sum; });
    else if (How == Reading::Packed && beta == 1)
      write(t, rows, columns, c, [](auto old, auto sum) { return old + sum; });
    else write(t, rows, columns, c, [=](auto old, auto sum) { return beta * old + sum; });
  }
}

}  // namespace
