// The register kernel of the five sets with vectors of two. Each sum is formed from 0 in rising order and
// then added to C, so the shape of a tile changes no bit.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// Packed rows of A in panels of H, two or four, that lie `stride` doubles apart.
template <int H>
struct PackedRows {
  const double* p;
  idx stride;

  INLINE const double* row(idx i) const { return p + i / H * stride + i % H; }
};

// The first rows against W columns, as many as `Rows` take.
template <class Rows, int W, int H, class B>
INLINE void add_strip(idx m, idx k, PackedRows<H> a, const B* b, idx b_step, idx b_column, DMat c) {
  Rows::each(m, [&]<Panel P>(idx i, idx) INLINED {
    if (i % 8 == 0) prefetch<1, W>(c.from(i + 17, 1), W);  // two lines of the cache on
    Tile<P.width, W> t{};
    multiply(t, k, a.row(i), H, b, b_step, b_column);
    write(t, P.width, W, c.from(i + 1, 1), [](auto old, auto sum) { return old + sum; });
  });
}

// SSE2 has no load that spreads a value over both lanes, so its copies of B hold each value twice.
#ifdef __SSE3__
using CopiedValue = double;
#else
using CopiedValue = V<2>;
#endif

constexpr idx few_rows = 12;  // for which a copy of B does not pay

// An even number of rows against W columns. An SSE multiplication overwrites one factor, and tiles of 2 x 8
// need no copies of it: they reach 88 % of the peak, 4 x 4 only 83 %.
template <int W, int H>
[[gnu::noinline]] void add_panel(idx m, idx k, PackedRows<H> a, const double* b, idx ldb, bool across,
                                 double* c, idx ldc) {
  using Rows = std::conditional_t<H == 4 && W <= 4, Panels<Panel{4}, Panel{2}>, Panels<Panel{2}>>;
  constexpr idx deepest = 256;
  if (W >= 4 && m > few_rows && k <= deepest) {
    CopiedValue copy[deepest * W];
    if constexpr (sizeof(CopiedValue) == 8) {
      pack_lines<W>(k, {b, ldb, across}, reinterpret_cast<double*>(copy), W, [](auto v) { return v; });
    } else {
      const idx step = across ? ldb : 1, column = across ? 1 : ldb;
      for (idx l = 0; l < k; ++l)
        for (int q = 0; q < W; ++q)
          copy[l * W + q] = splat<sizeof(CopiedValue) / 8>(b[l * step + q * column]);
    }
    add_strip<Rows, W>(m, k, a, copy, W, 1, {c, ldc});
  } else if (across) {
    add_strip<Rows, W>(m, k, a, b, ldb, 1, {c, ldc});
  } else {
    add_strip<Rows, W>(m, k, a, b, 1, ldb, {c, ldc});
  }
}

// C += A B, with B in any layout.
template <int H>
void add_tiles(idx m, idx n, idx k, PackedRows<H> a, Lines b, DMat c) {
  if (m < 1) return;
  const auto add = [&]<Panel Q>(idx j, idx) {
    constexpr int W = Q.width;
    const double* const from = b.from(j, 0).p;
    if (m >= 2) add_panel<W>(round_down(m, 2), k, a, from, b.ld, b.across, &c(1, j + 1), c.ld);
    if (m % 2)
      add_strip<Panels<Panel{1}>, W, H>(1, k, {a.row(m - 1), 0}, from, b.across ? b.ld : 1,
                                        b.across ? 1 : b.ld, c.from(m, j + 1));
  };
  // Where SSE2 spreads the values of B as it goes, a tile of 4 x 4 has half as many to spread.
  using Narrow = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  if (sizeof(CopiedValue) > 8 && H == 4 && m >= 4 && m <= few_rows) Narrow::each(n, add);
  else Panels<Panel{8}, Panel{4}, Panel{3}, Panel{2}, Panel{1}>::each(n, add);
}

constexpr blas::GemmTiles sse_tiles{4, pack_rows<4>,
                                    [](const GemmCall& g, const double* packed) {
                                      add_tiles<4>(g.m, g.n, g.k, {packed, 4 * g.k}, columns_of_b(g), g.c);
                                    },
                                    true};

// A depth between one block and two is cut in halves.
constexpr idx sse_depth(idx k, idx full) { return k > full && k <= 2 * full ? round_down(k / 2, 4) : full; }

}  // namespace
