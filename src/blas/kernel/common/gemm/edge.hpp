// The kernel of the two SSE sets with a descriptor. Its tiles take whole panels of rows; the rows left over,
// the edge, sum their steps in several parts.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/inner.hpp"
#include "blas/kernel/common/gemm/sse.hpp"

namespace {

// The depth as the edge sees it. Beside a packed B it counts the zeros that fill it up, which moves the last
// steps into the parts. Beside the caller's own B it is exact, and the parts may begin at a 16-byte boundary.
enum class Depth { Padded, Exact };

// Adds H x W sums to the first `rows` rows of C. The steps of whole groups go in turn to several parts; these
// are joined, and the steps left over follow one by one.
template <int Parts, int Group, int H, int W>
INLINE void add_split(idx rows, idx k, Depth depth, const double* a, idx a_step, Lines b, DMat c) {
  const idx b_step = b.across ? b.ld : 1, b_column = b.across ? 1 : b.ld;
  const idx lead = depth == Depth::Exact && !b.across ? sse_lead(b.from(W - 1, 0).p) : 0;
  const idx counted = depth == Depth::Padded ? round_up(k, 4) : k;
  Tile<H, W> part[Parts]{};
  idx l = 0;
  const auto take = [&](Tile<H, W>& t) INLINED {
    step<false>(t, a + l * a_step, b.p + l * b_step, b_column);
    ++l;
  };
  if (counted >= lead + Group) {
    const idx end = min(k, lead + round_down(counted - lead, Group));
    if (lead > 0) take(part[0]);
    while (l + Parts <= end)
      for (auto& t : part) take(t);
    for (auto& t : part)
      if (l < end) take(t);
    for (int apart : {2, 4, 1})
      for (int q = 0; q + apart < Parts; ++q)
        for (int j = 0; j < W && !(q & apart); ++j) part[q].sum[j][0] += part[q + apart].sum[j][0];
  }
  while (l < k) take(part[0]);
  write(part[0], rows, W, c, [](auto old, auto sum) { return old + sum; });
}

// One to three rows, side by side in a packed panel. Four columns at a time have two parts each; the fewer
// rows a single column has, the more parts.
void add_edge(idx rows, idx n, idx k, Depth depth, const double* a, idx a_step, Lines b, DMat c) {
  idx j = 0;
  for (; j + 4 <= n; j += 4)
    for (idx i = 0; i < rows; i += 2)
      add_split<2, 2, 2, 4>(rows - i, k, depth, a + i, a_step, b.from(j, 0), c.from(i + 1, j + 1));
  for (; j < n; ++j)
    for (idx i = 0; i < rows; ++i) {
      const DMat to = c.from(i + 1, j + 1);
      if (rows == 1) add_split<8, 8, 1, 1>(1, k, depth, a, a_step, b.from(j, 0), to);
      else if (rows == 2 && i == 0) add_split<4, 8, 1, 1>(1, k, depth, a, a_step, b.from(j, 0), to);
      else add_split<2, 8, 1, 1>(1, k, depth, a + i, a_step, b.from(j, 0), to);
    }
}

// The kernel of a set whose packed panels have Mr rows.
template <int Mr>
struct EdgedKernel {
  template <int H>
  static void add(idx m, idx n, idx k, Depth depth, PackedRows<H> a, Lines b, DMat c) {
    const idx whole = round_down(m, Mr);
    if (whole > 0) add_tiles(whole, n, k, a, b, c);
    if (whole < m) add_edge(m - whole, n, k, depth, a.row(whole), H, b, c.from(whole + 1, 1));
  }

  // C := A B + beta C for a packed A, whose leading dimension is its panel size, and the caller's own B.
  static void multiply_source(idx m, idx n, idx k, CMat a, Lines b, double beta, DMat c) {
    if (beta != 1) dgemm_mscale(m, n, beta, c);
    add<Mr>(m, n, k, Depth::Exact, {a.p, a.ld}, b, c);
  }
  // The same for a B packed in a Format.
  template <class Format>
  static void multiply_packed(idx m, idx n, idx k, CMat a, CMat b, double beta, DMat c) {
    each_panel<Format>(n, k, b, [&](idx j, idx columns, Lines panel) {
      multiply_source(m, columns, k, a, panel, beta, c.from(1, j + 1));
    });
  }

  // A product of the caller's own operands, in blocks of `steps`. B need not be packed to give the sums of a
  // packed one. False: no memory.
  template <Depth D>
  static bool multiply_own(const GemmCall& g, idx steps) {
    static constexpr blas::GemmTiles tiles{4, pack_rows<4>, [](const GemmCall& g, const double* packed) {
                                             add<4>(g.m, g.n, g.k, D, {packed, 4 * g.k}, columns_of_b(g),
                                                    g.c);
                                           }};
    constexpr idx deepest = 256;  // only a host's descriptor asks for more
    const auto edge = [](const GemmCall& g) {
      alignas(64) double packed[4 * deepest];
      pack_rows<4>(g, packed);
      add_edge(g.m, g.n, g.k, D, packed, 4, columns_of_b(g), g.c);
    };
    if (steps <= deepest && streamed(g, {Mr, 1, steps}, edge)) return true;
    return tiled(g, tiles, {1, 1, steps}, "xgemm", [](const GemmCall&) {});
  }
};

}  // namespace
