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
  for (idx left = run.tiles; left > 0; --left, a.p += run.a_apart, c.p += H) {
    asm("" : "+r"(c.p), "+r"(c.ld));  // or each address in the tile gets a counter of its own, on the stack
    Tile<H, W> t{};
    if (run.into.chained && run.into.beta != 0) t = read<H, W>(c, rows, columns), scale(t, run.into.beta);

    const double* next_c = (left > 1 ? c.p + H : run.next_c) + 7;
    idx unasked = H >= 8 ? W : 0;
    // Four steps ask for one column of the next tile. A shorter tile is over before that would arrive, so it
    // asks for rows further down, all at once: up to a third faster for a large C.
    if (H >= 8 && k < 4 * W) {
      unasked = 0;
      for (int j = 0; j < W; ++j)
        for (int i = 0; i < H; i += 8) __builtin_prefetch(c.p + j * c.ld + i + 160);
    }
    const auto ask_for_c = [&]() INLINED {
      if (unasked == 0) return;
      for (int i = 0; i < H; i += 8) __builtin_prefetch(next_c + i);
      next_c += c.ld, --unasked;
    };
    if constexpr (How == Reading::Packed) {
      // A comes from the second cache; the next panel of B from the third, two columns' worth a tile.
      const double* const next_b = b.p + W * k + min<idx>(2 * (left - 1), W - 2) * k;
      multiply_in_chains<Order>(t, k, a.p, H, b.p, W, 1, [&](idx l) INLINED {
        for (int i = 0; i < 4 * H; i += 8) __builtin_prefetch(a.p + l * H + i + 128);
        __builtin_prefetch(next_b + 2 * l, 0, 2);
        ask_for_c();
      });
    } else {
      // In either layout eight neighbours share a line of the cache.
      Lines ahead = upcoming.lines > 0 ? upcoming.take(1) : Lines{b.p, 0, true};
      const idx eight_steps = ahead.across ? 8 * ahead.ld : 8;
      idx on = 4 * ahead.ld;
      const auto ask = [&](idx) INLINED {
        for (int q = 0; q < 4; ++q) __builtin_prefetch(ahead.p + 7 + q * ahead.ld, 0, 2);
        ahead.p += on, on = eight_steps - on;
        ask_for_c();
      };
      if constexpr (How == Reading::Across) multiply_in_chains<Order>(t, k, a.p, a.ld, b.p, b.ld, 1, ask);
      else multiply_in_chains<Order>(t, k, a.p, P.width, b.p, 1, b.ld, ask);
    }

    asm("" : "+r"(c.p), "+r"(c.ld));
    const double beta = run.into.beta;
    if (run.into.factor != 1) scale(t, run.into.factor);
    if (run.into.chained) write(t, rows, columns, c, [](auto, auto sum) { return sum; });
    else if (beta == 0) write(t, rows, columns, c, [](auto, auto sum) { return 0.0 + sum; });
    else write(t, rows, columns, c, [=](auto old, auto sum) { return beta * old + sum; });
  }
}

}  // namespace
