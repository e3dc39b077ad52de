// y += alpha A' x with two sums a column: every other row goes to the second.
#pragma once

#include "blas/kernel/common/level2/gemv_columns.hpp"

namespace {

// K columns from j on. Where `aligned`, the pairs of rows begin at a column's first 16-byte boundary, in
// which neighbours may differ.
template <int K>
INLINE idx pair_group(idx m, idx j, double alpha, CMat a, Run<const double> x, DVec y, bool aligned,
                      idx next) {
  Run<const double> column[K], factor[2];
  V<4> sum[K / 2];  // both sums of two neighbours
  idx rows[2];
#pragma clang loop unroll(full)
  for (int k = 0; k < 2; ++k) {
    const bool lead = aligned && !same_phase(&a(1, j + k), nullptr, 16);
    factor[k] = x.from(1 + lead), rows[k] = m - lead;
  }
#pragma clang loop unroll(full)
  for (int k = 0; k < K; k += 2) {
    const double *left = &a(1, j + k), *right = left + a.ld;
    sum[k / 2] = {rows[0] < m ? *left * x(1) : 0, 0, rows[1] < m ? *right * x(1) : 0, 0};
    column[k] = {left + (m - rows[0])}, column[k + 1] = {right + (m - rows[1])};
  }

  const idx shared = min(rows[0], rows[1]);
  idx i = 1;
  for (; i + 3 <= shared; i += 4) {
    if (i % 8 == 1) fetch_ahead(i, shared, column, next);
    const V<4> x0 = load<4>(factor[0], i), x1 = load<4>(factor[1], i);
#pragma clang loop unroll(full)
    for (int k = 0; k < K; k += 2) {
      const V<4> left = load<4>(column[k], i) * x0, right = load<4>(column[k + 1], i) * x1;
      sum[k / 2] = sum[k / 2] + __builtin_shufflevector(left, right, 0, 1, 4, 5);
      sum[k / 2] = sum[k / 2] + __builtin_shufflevector(left, right, 2, 3, 6, 7);
    }
  }
#pragma clang loop unroll(full)
  for (int k = 0; k < K; ++k) {
    double even = sum[k / 2][k % 2 * 2], odd = sum[k / 2][k % 2 * 2 + 1];
    idx r = i;
    for (; r < rows[k % 2]; r += 2)
      even += column[k](r) * factor[k % 2](r), odd += column[k](r + 1) * factor[k % 2](r + 1);
    if (r == rows[k % 2]) even += column[k](r) * factor[k % 2](r);
    y(j + k) = (alpha * even + alpha * odd) + y(j + k);
  }
  return j + K;
}
INLINE void sum_pairs(idx m, idx n, double alpha, CMat a, Run<const double> x, DVec y, bool aligned) {
  const idx next = next_column<8>(m, n, a.ld);
  idx j = 1;
  while (j + 7 <= n) j = pair_group<8>(m, j, alpha, a, x, y, aligned, next);
  while (j + 1 <= n) j = pair_group<2>(m, j, alpha, a, x, y, aligned, 0);
  if (j > n) return;
  double last[]{y(j), 0};  // stands for both of a pair
  pair_group<2>(m, 1, alpha, {&a(1, j), 0}, x, {last}, aligned, 0);
  y(j) = last[0];
}
// Strided vectors go through pieces, each with sums of its own.
[[gnu::noinline]] void pairs_by_pieces(idx m, idx n, double alpha, CMat a, CVec x, DVec y, bool aligned) {
  Piece<piece_rows> piece;
  for (idx i = 1; i <= m; i += piece_rows) {
    const idx rows = min(piece_rows, m - i + 1);
    sum_pairs(rows, n, alpha, a.from(i, 1), piece.read(x.from(i), rows), y, aligned);
  }
}
template <int Boundary>
INLINE void gemv_by_pairs(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  const bool aligned = Boundary != 0 && !reproducible();
  if (x.inc == 1 && y.inc == 1) sum_pairs(m, n, alpha, a, {x.p}, y, aligned);
  else pairs_by_pieces(m, n, alpha, a, x, y, aligned);
}

}  // namespace
