// Small products, without blocks or work memory: each element takes its products one after
// the other.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

constexpr idx small_depth = 16;

// How the elements of a small product are formed: C := beta C + factor (start + products), or, `onto_c`, the
// products go into C one by one. A beta of 0 does not look at C.
struct SmallSums {
  bool onto_c;
  double start, factor, beta;
};

// H rows of C, from column j on. rows_at(l) points to their values of A for step l.
template <int H, int W, class Rows>
INLINE void small_tile(const GemmCall& g, const SmallSums& how, Rows rows_at, idx j, double* c) {
  const Lines b = columns_of_b(g).from(j, 0);
  const idx b_step = b.across ? b.ld : 1, b_column = b.across ? 1 : b.ld;
  const DMat to{c, g.c.ld};
  Tile<H, W> t;
  for (auto& column : t.sum)
    for (auto& sum : column) sum = splat<t.lanes>(how.start);
  if (how.onto_c) t = read<H, W>(to);
  idx l = 0;
#pragma clang loop unroll(disable)
  do step<Set::fused>(t, rows_at(l), b.p + l * b_step, b_column);
  while (++l < g.k);
  const double factor = how.factor, beta = how.beta;
  if (how.onto_c || beta == 0) write(t, H, W, to, [](auto, auto sum) { return sum; });
  else write(t, H, W, to, [=](auto old, auto sum) { return beta * old + factor * sum; });
}

// Not inlined: the compiler would spend more time ahead of the loops around it than a tile takes.
template <int H, int W>
[[gnu::noinline]] void one_of_many(const GemmCall& g, const SmallSums& how, CMat a, idx j, double* c) {
  small_tile<H, W>(g, how, [=](idx l) { return a.p + l * a.ld; }, j, c);
}

// The first four rows of scale op(A), gathered step by step. A product that is one tile reads them once: a
// copy and the loops over tiles would be a third of its time.
struct FourRows {
  Lines a;
  double scale, rows[4]{};

  INLINE const double* operator()(idx l) {
    const idx step = a.across ? a.ld : 1, row = a.across ? 1 : a.ld;
    const double* const p = a.p + l * step;
    for (int i = 0; i < 4; i += 2) store<2>(rows + i, scale * V<2>{p[i * row], p[(i + 1) * row]});
    return rows;
  }
};

template <int H>
[[gnu::noinline]] void copy_small(const GemmCall& g, idx i, double scale, double* copy) {
  pack_lines<H>(g.k, rows_of_a(g).from(i, 0), copy, H, [=](auto v) { return scale * v; });
}

// A enters times `scale`.
INLINE void small_tiles(const GemmCall& g, double scale, const SmallSums& how) {
  if (g.m == 4 && g.n == 4) return small_tile<4, 4>(g, how, FourRows{rows_of_a(g), scale}, 0, g.c.p);
  using Fours = Panels<Panel{4}, Panel{2}, Panel{1}>;
  Fours::each(g.m, [&]<Panel P>(idx i, idx) INLINED {
    alignas(16) double copy[small_depth * P.width];
    CMat rows{g.a.p + i, g.a.ld};
    if (g.ta != NoTrans || scale != 1) {
      copy_small<P.width>(g, i, scale, copy);
      rows = {copy, P.width};
    }
    Fours::each(g.n, [&]<Panel Q>(idx j, idx) INLINED {
      one_of_many<P.width, Q.width>(g, how, rows, j, g.c.from(i + 1, j + 1).p);
    });
  });
}

// What the register tiles give (sse.hpp), for a product that they take whole in multiples of `rows` and
// `columns`. False: it is too large, or they leave something over.
INLINE bool tiled_at_once(const GemmCall& g, idx rows, idx columns) {
  if (max(g.m, max(g.n, g.k)) > small_depth || g.m % rows || g.n % columns || g.alpha == 0) return false;
  small_tiles(g, g.alpha, {false, 0, 1, g.beta});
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
  // From -0, so that a sum begins as its first product, whatever the sign of that.
  small_tiles(g, 1, {alpha == 1, -0.0, alpha, 1});
}

// The products of up to 10 x 10 x 10 that are added to C. False: this is none.
INLINE bool added_in_turn(const GemmCall& g) {
  if (g.m > 10 || g.n > 10 || g.k < 1 || g.k > 10 || g.beta != 1) return false;
  if (g.alpha != 0) add_small(g);
  return true;
}

}  // namespace
