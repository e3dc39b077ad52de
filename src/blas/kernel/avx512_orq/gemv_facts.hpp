// Promised: how this set forms y += A (alpha x) and y += alpha A' x.
#pragma once

#include "blas/kernel/common/level2/gemv_pairs.hpp"

namespace {

// Only operands off the 8-byte grid are multiplied and added in one rounding.
INLINE void gemv_n(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (!off_grid(a, x, y)) return gemv_by_columns(m, n, alpha, a, x, y);
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) y(i) = madd(a(i, j), alpha * x(j), y(i));
}

// Blocks of 64 rows begin at the column's first 64-byte boundary, if it has one.
[[gnu::cold]] double fused_sum(idx m, CVec column, CVec x) {
  const FusedProducts<CVec> t{column, x};
  Sums<8, 8> blocks{m};
  if (on_grid(column.p)) blocks.spread(t, lead_to(column.p, 64)).take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{});
  return blocks.joined().take(t, Into<0>{}).spread(t, 8).total(t);
}
constexpr auto gemv_t = gemv_by_aligned_pairs<fused_sum>;

}  // namespace
