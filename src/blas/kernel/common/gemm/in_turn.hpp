// Small products, without blocks or work memory: each element takes its products one after
// the other.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

constexpr idx small_depth = 16;

// f(i, j, tile) gets a function that makes the tile go on with its products; A enters times `scale`.
template <class F>
INLINE void each_small_tile(const GemmCall& g, double scale, F f) {
  using Fours = Panels<Panel{4}, Panel{2}, Panel{1}>;
  const Lines b = columns_of_b(g);
  const idx k = g.k, step = b.across ? b.ld : 1, column = b.across ? 1 : b.ld;
  __builtin_assume(k > 0);
  Fours::each(g.m, [&]<Panel P>(idx i, idx) INLINED {
    alignas(16) double copy[small_depth * P.width];
    CMat rows{rows_of_a(g).from(i, 0).p, g.a.ld};
    if (g.ta != NoTrans || scale != 1) {
      pack_lines<P.width>(k, rows_of_a(g).from(i, 0), copy, P.width, [=](auto v) { return scale * v; });
      rows = {copy, P.width};
    }
    Fours::each(g.n, [&]<Panel Q>(idx j, idx) INLINED {
      f.template operator()<P.width, Q.width>(g.c.from(i + 1, j + 1), [&](auto& t) {
#pragma clang loop unroll(disable)
        for (idx l = 0; l < k; ++l)
          ::step<Set::fused>(t, rows.p + l * rows.ld, b.p + j * column + l * step, column);
      });
    });
  });
}

// What the register tiles give (sse.hpp), for a product that they take whole in multiples of `rows` and
// `columns`. False: it is too large, or they leave something over.
INLINE bool tiled_at_once(const GemmCall& g, idx rows, idx columns) {
  if (max(g.m, max(g.n, g.k)) > small_depth || g.m % rows || g.n % columns || g.alpha == 0) return false;
  const double beta = g.beta;
  each_small_tile(g, g.alpha, [&]<int H, int W>(DMat c, auto go_on) INLINED {
    Tile<H, W> t{};
    go_on(t);
    if (beta == 0) write(t, H, W, c, [](auto, auto sum) { return sum; });
    else write(t, H, W, c, [=](auto old, auto sum) { return beta * old + sum; });
  });
  return true;
}

// C += alpha op(A) op(B) over 1 to 10 steps. With an alpha of 1 the products go into C one by one; any other
// waits for their sum.
INLINE void add_small(const GemmCall& g) {
  const double alpha = g.alpha;
  if (g.k == 1 && alpha != 1) {
    const Lines a = rows_of_a(g), b = columns_of_b(g);
    for (idx j = 0; j < g.n; ++j)
      for (idx i = 0; i < g.m; ++i)
        g.c(i + 1, j + 1) = madd(*a.from(i, 0).p, alpha * *b.from(j, 0).p, g.c(i + 1, j + 1));
    return;
  }
  each_small_tile(g, 1, [&]<int H, int W>(DMat c, auto go_on) INLINED {
    Tile<H, W> t;
    if (alpha == 1) t = read<H, W>(c);
    else  // from -0, so that the sum is the first product itself, whatever its sign
      for (auto& column : t.sum)
        for (auto& sum : column) sum = splat<t.lanes>(-0.0);
    go_on(t);
    if (alpha == 1) write(t, H, W, c, [](auto, auto sum) { return sum; });
    else write(t, H, W, c, [=](auto old, auto sum) { return old + alpha * sum; });
  });
}

// The products of up to 10 x 10 x 10 that are added to C. False: this is none.
INLINE bool added_in_turn(const GemmCall& g) {
  if (g.m > 10 || g.n > 10 || g.k < 1 || g.k > 10 || g.beta != 1) return false;
  if (g.alpha != 0) add_small(g);
  return true;
}

}  // namespace
