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

// How a product is cut. Sums of their own meet at the cuts, so these are part of the result.
struct Cuts {
  idx m, n, k;              // thinner products go without tiles
  idx rows, columns;        // the tiles take whole multiples of these
  idx depth;                // of a block
  bool last_first = false;  // the last block, which may be short, comes before the others
};

void cut_product(const Cuts& cut, blas::GemmRegion* region, GEMM_ARGUMENTS) {
  if (m < 1 || n < 1) return;
  dgemm_mscale(m, n, beta, c);
  if (alpha == 0) return;
  if (m < cut.m || n < cut.n || k < cut.k || !region) return unblocked(ta, tb, m, n, k, alpha, a, b, 1, c);

  const idx columns = round_down(n, cut.columns);
  idx rows = round_down(m, cut.rows);  // none from where memory is refused
  const auto block = [&](idx l, idx depth) {
    const CMat al = ta == NoTrans ? a.from(1, l + 1) : a.from(l + 1, 1);
    const CMat bl = tb == NoTrans ? b.from(l + 1, 1) : b.from(1, l + 1);
    if (rows > 0 && !region(ta, tb, rows, columns, depth, alpha, al, bl, c)) rows = 0;
    unblocked(ta, tb, m - rows, columns, depth, alpha,
              ta == NoTrans ? al.from(rows + 1, 1) : al.from(1, rows + 1), bl, 1, c.from(rows + 1, 1));
  };
  const idx last = cut.last_first ? (k - 1) % cut.depth + 1 : 0;
  if (last > 0) block(k - last, last);
  for (idx l = 0; l < k - last; l += cut.depth) block(l, min(k - last - l, cut.depth));

  for (idx j = columns + 1; j <= n; ++j)
    xdgemv(ta, ta == NoTrans ? m : k, ta == NoTrans ? k : m, alpha, a, column_of(tb, b, j), 1, c.down(1, j));
}

}  // namespace
