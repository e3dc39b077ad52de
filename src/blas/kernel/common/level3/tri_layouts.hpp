// The packed forms of a leaf's triangle. A tile only broadcasts single values of it, so a form is no more
// than a way to find them. For the tile of the positions from s, each form has a small view:
//
//   before(u, q)   what position s + u takes of an earlier position q
//   inside(u, v)   what it takes of s + v; for v = u the diagonal
//
// Hosts can pack and pass the first three forms themselves (tri_tile_inner.hpp), so every place in them is
// fixed.
#pragma once

#include "blas/kernel/common/level3/tri_block.hpp"

namespace {

namespace tri {

// put(q, v) for the columns of `a` before `end`: v holds the first n rows, and zeros behind them.
template <int N, class Put>
INLINE void each_column(Positions<const double> a, idx n, idx end, Put put) {
  const auto all = [&](auto rows) INLINED {
    for (idx q = 0; q < end; ++q) put(q, rows(&a(0, q)));
  };
  if (n < N) all([&](const double* p) { return load<N>(CVec{p, a.row}, 1, n); });
  else if (a.row == 1) all([](const double* p) { return load<N>(p); });
  else if (a.row == -1) all([](const double* p) { return load<N>(Back<const double>{p}, 1); });
  else all([&](const double* p) { return load<N>(CVec{p, a.row}, 1); });
}

// --- solves ---

// What the packed triangle of a solve holds of the diagonal.
enum class Pivot { unit, reciprocal, divisor };

INLINE Pivot pivot_of(const Block& t, bool divide) {
  return t.unit ? Pivot::unit : divide ? Pivot::divisor : Pivot::reciprocal;
}
INLINE double packed_own(const Block& t, idx p, Pivot pivot) {
  return pivot == Pivot::reciprocal ? 1 / t.a(p, p) : t.own(p);
}

// Every value once, and no unit diagonal. A block of W positions has W values for each earlier position, and
// then its own triangle row by row. The positions that fill no block follow as whole rows. With W = 2:
//
//   0
//   1   2
//   3   5   7
//   4   6   8   9
//   10  11  12  13  14
template <bool unit>
struct Blocks {
  // The number of values of the positions before p.
  INLINE static constexpr idx start(idx p) { return p * (unit ? p - 1 : p + 1) / 2; }

  static void pack_terms(const Block& __restrict t, double* to) {
    idx s = 0;
    for (; s + W <= t.order; to += s * W + start(W), s += W) {
      each_column<W>(t.a.from(s, 0), W, s, [&](idx q, V<W> v) { store<W>(to + q * W, v); });
      unrolled<W, W>([&](int u, int v) {
        if (u > v) to[s * W + start(u) + v] = t.a(s + u, s + v);
      });
    }
    for (; s < t.order; to += s + !unit, ++s)
#pragma clang loop unroll(disable) vectorize(disable)
      for (idx q = 0; q < s; ++q) to[q] = t.a(s, q);
  }
  static void pack_diagonal(const Block& __restrict t, Pivot pivot, double* to) {
    if (unit) return;
    idx s = 0;
    for (; s + W <= t.order; s += W)
      for (int v = 0; v < W; ++v) to[start(s) + s * W + start(v) + v] = packed_own(t, s + v, pivot);
#pragma clang loop unroll(disable) vectorize(disable)
    for (; s < t.order; ++s) to[start(s + 1) - 1] = packed_own(t, s, pivot);
  }

  struct Whole {
    static constexpr int near = 0;
    const double *block, *triangle;

    INLINE double before(int u, idx q) const { return block[q * W + u]; }
    INLINE double inside(int u, int v) const { return triangle[start(u) + v]; }
  };
  // The last row stands in for those that are missing.
  struct Rows {
    static constexpr int near = 0;
    const double* row[W];
    idx s;

    INLINE double before(int u, idx q) const { return row[u][q]; }
    INLINE double inside(int u, int v) const { return row[u][s + v]; }
  };
  // f(s, n, view) for the n positions of each tile. `whole`: the order is a multiple of W.
  template <bool whole, class F>
  INLINE static void each_tile(const double* packed, idx order, F f) {
    idx s = 0;
    for (const double* a = packed; s + W <= order; a += s * W + start(W), s += W)
      f(s, W, Whole{a, a + s * W});
    if constexpr (!whole) {
      if (s == order) return;
      Rows rows{{}, s};
      for (int u = 0; u < W; ++u) rows.row[u] = packed + start(min(s + u, order - 1));
      f(s, (order - s) % W, rows);
    }
  }
};

// Every value twice, as a vector of two. A block of four positions has four values for each earlier position,
// and then its own triangle column by column. Zeros fill the last block.
struct DoubledBlocks {
  INLINE static constexpr idx start(idx s) { return s * (s + 1); }
  INLINE static constexpr int place(int u, int v) { return v * (7 - v) + 2 * u; }

  static void pack_terms(const Block& __restrict t, double* packed) {
    for (idx s = 0; s < t.order; s += 4) {
      const idx n = min(t.order - s, 4);
      double* const to = packed + start(s);
      each_column<4>(t.a.from(s, 0), n, s, [&](idx q, V<4> v) {
        for (int u = 0; u < 4; ++u) store<2>(to + 8 * q + 2 * u, splat<2>(v[u]));
      });
      unrolled<4, 4>([&](int u, int v) {
        if (u > v) store<2>(to + 8 * s + place(u, v), splat<2>(u < n ? t.a(s + u, s + v) : 0));
      });
    }
  }
  static void pack_diagonal(const Block& __restrict t, Pivot pivot, double* packed) {
    for (idx s = 0; s < t.order; s += 4)
      for (int v = 0; v < 4; ++v) {
        const double own = s + v < t.order ? packed_own(t, s + v, pivot) : 0;
        store<2>(packed + start(s) + 8 * s + place(v, v), splat<2>(own));
      }
  }

  // A tile is half a block. The `near` positions just before it are in the same triangle: for them the
  // second argument of `inside` is negative.
  template <int first>
  struct Half {
    static constexpr int near = first;
    const double *block, *triangle;

    INLINE V<2> before(int u, idx q) const { return load<2>(block + 8 * q + 2 * (first + u)); }
    INLINE V<2> inside(int u, int v) const { return load<2>(triangle + place(first + u, first + v)); }
  };
  template <bool whole, class F>
  INLINE static void each_tile(const double* a, idx order, F f) {
    for (idx s = 0; s < order; a += 8 * s + start(4), s += 4) {
      f(s, whole ? 2 : min(order - s, 2), Half<0>{a, a + 8 * s});
      if (whole || s + 2 < order) f(s + 2, whole ? 2 : min(order - s - 2, 2), Half<2>{a, a + 8 * s});
    }
  }
};

template <bool unit>
using SolveForm = std::conditional_t<TriFacts::sums_apart, DoubledBlocks, Blocks<unit>>;

INLINE void pack_diagonal(const Block& t, Pivot pivot, double* to) {
  t.unit ? SolveForm<true>::pack_diagonal(t, pivot, to) : SolveForm<false>::pack_diagonal(t, pivot, to);
}
INLINE void pack_for_solve(const Block& t, Pivot pivot, double* to) {
  t.unit ? SolveForm<true>::pack_terms(t, to) : SolveForm<false>::pack_terms(t, to);
  pack_diagonal(t, pivot, to);
}

// --- products ---

// From the left: panels of four positions, and all runs backwards: the last panel comes first, and in a panel
// the last position and the nearest term. Places 1 and 7 hold zeros. The first positions, if they fill no
// panel, have none.
//
//   ...  19  15 | 11
//   ...  18  14 | 10   6
//   ...  17  13 |  9   5   3
//   ...  16  12 |  8   4   2   0
struct Panels {
  INLINE static constexpr int place(int u, int v) { return (v < 2 ? 11 - 4 * v : 9 - 2 * v) - u; }
  INLINE static constexpr idx size(idx s) { return 12 + 4 * s; }

  static void pack(const Block& __restrict t, double* to) {
    for (idx s = t.order - 4; s >= 0; to += size(s), s -= 4) {
      to[1] = to[7] = 0;
      unrolled<4, 4>([&](int u, int v) {
        if (u >= v) to[place(u, v)] = u == v ? t.own(s + v) : t.a(s + u, s + v);
      });
      each_column<4>({&t.a(s + 3, s - 1), -t.a.row, -t.a.column}, 4, s,
                     [&](idx k, V<4> v) { store<4>(to + 12 + 4 * k, v); });
    }
  }

  // A tile is half a panel, from its position `first`, or one panel, or two. Of a unit diagonal, places 0 and
  // 6 are not read.
  template <bool unit, int first>
  struct View {
    const double *panel[2], *end[2];

    INLINE double before(int u, idx q) const { return end[u / 4][-1 - 4 * q - (first + u) % 4]; }
    INLINE double inside(int u, int v) const {
      if (unit && u == v && u % 2 == 1) return 1;
      return panel[u / 4][place((first + u) % 4, first + v - u / 4 * 4)];
    }
  };
  // f(s, view) for each tile behind the corner. Where a second panel is missing, its sums get any terms.
  template <bool unit, class F>
  INLINE static void each_tile(const double* packed, idx order, idx corner, F f) {
    static constexpr double missing[size(4)]{};
    const double* end = packed + (order - corner) * (order + corner + 2) / 2;
    for (idx s = corner; s < order; s += max(W, 4)) {
      const double* const low = end - size(s);
      const bool two = W == 8 && s + 4 < order;
      const double* const high = two ? low - size(s + 4) : missing;
      f(s, View<unit, 0>{{low, high}, {end, two ? low : end}});
      if constexpr (W == 2) f(s + 2, View<unit, 2>{{low}, {end}});
      end = two ? high : low;
    }
  }
};

// From the right: a block of W positions has W values for each earlier position and for each of its own.
// Alpha is rounded into them, and zeros fill the last block.
struct Squares {
  static void pack(const Block& __restrict t, double alpha, double* to) {
    for (idx s = 0; s < t.order; s += W, to += s * W) {
      const idx n = min(t.order - s, W);
      each_column<W>(t.a.from(s, 0), n, s, [&](idx q, V<W> v) { store<W>(to + q * W, alpha * v); });
      unrolled<W, W>([&](int v, int u) {
        if (u >= v) to[(s + v) * W + u] = u < n ? alpha * (u == v ? t.own(s + v) : t.a(s + u, s + v)) : 0;
      });
    }
  }

  struct View {
    const double *block, *square;

    INLINE double before(int u, idx q) const { return block[q * W + u]; }
    INLINE double inside(int u, int v) const { return square[v * W + u]; }
  };
  template <class F>
  INLINE static void each_tile(const double* a, idx order, F f) {
    for (idx s = 0; s < order; s += W, a += s * W) f(s, View{a, a + s * W});
  }
};

// Room for any of them, in whole cache lines.
constexpr idx packed_size(idx order) {
  const idx all = round_up(order, max(W, 4));
  return round_up(TriFacts::sums_apart ? DoubledBlocks::start(all) : all * (all + W) / 2, 8);
}

}  // namespace tri

}  // namespace
