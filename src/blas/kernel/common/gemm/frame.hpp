// The product of the sets and variants whose tiles take only a part of it: what they leave over goes without
// packing.
#pragma once

#include "blas/kernel/common/gemm/unblocked.hpp"
#include "blas/kernel/gemm_region.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

void dgemm_mscale(idx m, idx n, double beta, DMat c) {
  for (idx j = 1; j <= n; ++j) scale(m, beta, c.down(1, j));
}

// How a product is cut. Sums of their own meet at the cuts, so these are part of the result.
struct Cuts {
  idx m, n, k;              // thinner products go without tiles
  idx rows, columns;        // the tiles take whole multiples of these
  idx depth;                // of a block
  bool last_first = false;  // the last block, which may be short, comes before the others
};

void cut_product(const Cuts& cut, blas::GemmRegion* region, const blas::GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  dgemm_mscale(g.m, g.n, g.beta, g.c);
  if (g.alpha == 0) return;
  blas::GemmCall part = g;
  part.beta = 1;
  if (g.m < cut.m || g.n < cut.n || g.k < cut.k || !region) return unblocked(part);

  part.n = round_down(g.n, cut.columns);
  idx rows = round_down(g.m, cut.rows);  // none from where memory is refused
  const auto block = [&](idx l, idx depth) {
    if (part.n == 0) return;
    part.m = rows, part.k = depth, part.c = g.c;
    part.a = g.ta == NoTrans ? g.a.from(1, l + 1) : g.a.from(l + 1, 1);
    part.b = g.tb == NoTrans ? g.b.from(l + 1, 1) : g.b.from(1, l + 1);
    if (rows > 0 && !region(part)) rows = 0;
    if (rows == g.m) return;
    part.m = g.m - rows, part.c = g.c.from(rows + 1, 1);
    part.a = g.ta == NoTrans ? part.a.from(rows + 1, 1) : part.a.from(1, rows + 1);
    unblocked(part);
  };
  const idx last = cut.last_first ? (g.k - 1) % cut.depth + 1 : 0;
  if (last > 0) block(g.k - last, last);
  for (idx l = 0; l < g.k - last; l += cut.depth) block(l, min(g.k - last - l, cut.depth));

  const idx m = g.ta == NoTrans ? g.m : g.k, n = g.ta == NoTrans ? g.k : g.m;  // of A itself
  for (idx j = part.n + 1; j <= g.n; ++j)
    xdgemv(g.ta, m, n, g.alpha, g.a, column_of(g.tb, g.b, j), 1, g.c.down(1, j));
}

}  // namespace
