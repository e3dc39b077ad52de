// The product of the sets and variants whose tiles take only a part of it: what they leave over goes without
// packing.
#pragma once

#include "blas/kernel/common/gemm_unblocked.hpp"
#include "blas/kernel/gemm_region.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

void dgemm_mscale(idx m, idx n, double beta, DMat c) {
  for (idx j = 1; j <= n; ++j) scale(m, beta, c.down(1, j));
}

void unblocked(GEMM_ARGUMENTS) {
  if (ta != NoTrans) return put_products(tb, m, n, k, alpha, a, b, beta, c);
  dgemm_mscale(m, n, beta, c);
  add_updates(tb, m, n, k, alpha, a, b, c);
}

// How a product is cut. Different sums meet at the cuts, so they are part of the result.
struct Cuts {
  idx m, n, k;        // thinner products go without tiles
  idx rows, columns;  // the tiles take whole multiples of these
  idx depth;          // of a block
};

void cut_product(const Cuts& cut, blas::GemmRegion* region, GEMM_ARGUMENTS) {
  if (m < 1 || n < 1) return;
  dgemm_mscale(m, n, beta, c);
  if (alpha == 0) return;
  const idx rows = round_down(m, cut.rows), columns = round_down(n, cut.columns);
  if (m < cut.m || n < cut.n || k < cut.k || !region ||
      !region(ta, tb, rows, columns, k, alpha, a, b, c, cut.depth))
    return unblocked(ta, tb, m, n, k, alpha, a, b, 1, c);

  if (rows < m)
    for (idx l = 0; l < k; l += cut.depth)
      unblocked(ta, tb, m - rows, columns, min(k - l, cut.depth), alpha,
                ta == NoTrans ? a.from(rows + 1, l + 1) : a.from(l + 1, rows + 1),
                tb == NoTrans ? b.from(l + 1, 1) : b.from(1, l + 1), 1, c.from(rows + 1, 1));
  for (idx j = columns + 1; j <= n; ++j)
    xdgemv(ta, ta == NoTrans ? m : k, ta == NoTrans ? k : m, alpha, a, column_of(tb, b, j), 1, c.down(1, j));
}

}  // namespace
