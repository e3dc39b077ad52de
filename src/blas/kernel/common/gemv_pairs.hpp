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
// Rows i to `rows`, W at a time and the rest by smaller vectors; up to one row is left over.
template <int W, int K>
INLINE void sum_rows(idx& i, idx rows, const Run<const double> (&column)[K], const Run<const double> (&x)[2],
                     V<2> (&sum)[K], idx next) {
  constexpr int columns_in_vector = W / 2;
  if constexpr (columns_in_vector <= K) {
    V<W> wide[K / columns_in_vector];
    __builtin_memcpy(wide, sum, sizeof sum);
    for (; i + W <= rows + 1; i += W) {
      if (i % 8 == 1) fetch_ahead(i, rows, column, next);
      V<W> p[K];
      for (int k = 0; k < K; ++k) p[k] = load<W>(column[k], i) * load<W>(x[k % 2], i);
      for (int k = 0; k < K; k += columns_in_vector)
        wide[k / columns_in_vector] = add_pairs(wide[k / columns_in_vector], p + k);
    }
    __builtin_memcpy(sum, wide, sizeof sum);
  }
  if constexpr (W > 2) sum_rows<W / 2>(i, rows, column, x, sum, next);
}

// Where `aligned`, the pairs of a column begin at its first 16-byte boundary; neighbours may differ in that.
template <int K>
INLINE idx pair_groups(idx m, idx j, idx n, double alpha, CMat a, Run<const double> x, DVec y, bool aligned) {
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K], factor[2];
    V<2> sum[K]{};
    idx lead[2];
    for (int k = 0; k < 2; ++k)
      lead[k] = aligned && !same_phase(&a(1, j + k), nullptr, 16), factor[k] = x.from(1 + lead[k]);
    for (int k = 0; k < K; ++k) {
      column[k] = {&a(1 + lead[k % 2], j + k)};
      if (lead[k % 2] != 0) sum[k][0] = a(1, j + k) * x(1);
    }
    idx i = 1;
    sum_rows<min(Set::lanes, 4)>(i, m - max(lead[0], lead[1]), column, factor, sum,
                                 next_column<K>(m, n, a.ld));
#pragma clang loop unroll(full)
    for (int k = 0; k < K; ++k) {
      const idx left = m - lead[k % 2] - i + 1;
      if (left == 2) sum[k] = sum[k] + load<2>(column[k], i) * load<2>(factor[k % 2], i);
      if (left == 1) sum[k][0] += column[k](i) * factor[k % 2](i);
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
