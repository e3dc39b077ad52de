// y += alpha A' x with two sums a column: every other row goes to the second.
#pragma once

#include "blas/kernel/common/gemv_columns.hpp"

namespace {

// Column c has its products of W rows in p[c]; its two sums, a pair of lanes, take them in pairs of rows.
INLINE V<2> add_pairs(V<2> sum, const V<2>* p) { return sum + p[0]; }
INLINE V<4> add_pairs(V<4> sum, const V<4>* p) {
  sum = sum + __builtin_shufflevector(p[0], p[1], 0, 1, 4, 5);
  return sum + __builtin_shufflevector(p[0], p[1], 2, 3, 6, 7);
}
INLINE V<8> add_pairs(V<8> sum, const V<8>* p) {
  V<8> even[2], odd[2];
  for (int c = 0; c < 2; ++c) {
    even[c] = __builtin_shufflevector(p[2 * c], p[2 * c + 1], 0, 1, 8, 9, 4, 5, 12, 13);
    odd[c] = __builtin_shufflevector(p[2 * c], p[2 * c + 1], 2, 3, 10, 11, 6, 7, 14, 15);
  }
  sum = sum + __builtin_shufflevector(even[0], even[1], 0, 1, 2, 3, 8, 9, 10, 11);
  sum = sum + __builtin_shufflevector(odd[0], odd[1], 0, 1, 2, 3, 8, 9, 10, 11);
  sum = sum + __builtin_shufflevector(even[0], even[1], 4, 5, 6, 7, 12, 13, 14, 15);
  return sum + __builtin_shufflevector(odd[0], odd[1], 4, 5, 6, 7, 12, 13, 14, 15);
}

// The pairs of a column begin at its first 16-byte boundary where `aligned`; neighbours may differ in that.
template <int K>
INLINE idx pair_groups(idx m, idx j, idx n, double alpha, CMat a, Run<const double> x, DVec y, bool aligned) {
  constexpr int W = K < Set::lanes / 2 ? 2 * K : Set::lanes, columns_in_vector = W / 2;
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K], factor[2];
    V<2> sum[K]{};
    bool lead[2];
    for (int k = 0; k < 2; ++k)
      lead[k] = aligned && !same_phase(&a(1, j + k), nullptr, 16), factor[k] = x.from(1 + lead[k]);
    for (int k = 0; k < K; ++k) {
      column[k] = {&a(1 + lead[k % 2], j + k)};
      if (lead[k % 2]) sum[k][0] += a(1, j + k) * x(1);
    }

    const idx rows = m - max(lead[0], lead[1]);
    idx i = 1;
    V<W> wide[K / columns_in_vector];
    __builtin_memcpy(wide, sum, sizeof sum);
    for (; i + W <= rows + 1; i += W) {
      V<W> p[K];
      for (int k = 0; k < K; ++k) p[k] = load<W>(column[k], i) * load<W>(factor[k % 2], i);
      for (int k = 0; k < K; k += columns_in_vector)
        wide[k / columns_in_vector] = add_pairs(wide[k / columns_in_vector], p + k);
    }
    __builtin_memcpy(sum, wide, sizeof sum);

    for (int k = 0; k < K; ++k) {
      idx r = i;
      const idx last = m - lead[k % 2];
      for (; r < last; r += 2) sum[k] = sum[k] + load<2>(column[k], r) * load<2>(factor[k % 2], r);
      if (r == last) sum[k][0] += column[k](r) * factor[k % 2](r);
      y(j + k) = (alpha * sum[k][0] + alpha * sum[k][1]) + y(j + k);
    }
  }
  return j;
}
INLINE void sum_pairs(idx m, idx n, double alpha, CMat a, Run<const double> x, DVec y, bool aligned) {
  idx j = pair_groups<8>(m, 1, n, alpha, a, x, y, aligned);
  j = pair_groups<4>(m, j, n, alpha, a, x, y, aligned);
  j = pair_groups<2>(m, j, n, alpha, a, x, y, aligned);
  pair_groups<1>(m, j, n, alpha, a, x, y, aligned);
}
// Strided vectors go through pieces, each with sums of its own.
template <int Boundary>
void gemv_by_pairs(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  const bool aligned = Boundary != 0 && !reproducible();
  if (x.inc == 1 && y.inc == 1) return sum_pairs(m, n, alpha, a, {x.p}, y, aligned);
  Piece<piece_rows> piece;
  for (idx i = 1; i <= m; i += piece_rows) {
    const idx rows = min(piece_rows, m - i + 1);
    sum_pairs(rows, n, alpha, a.from(i, 1), piece.read(x.from(i), rows), y, aligned);
  }
}

}  // namespace
