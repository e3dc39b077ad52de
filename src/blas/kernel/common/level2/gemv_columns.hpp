// y += A (alpha x), column after column, and what the products of all kernel sets need.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"

namespace {

// For fetch_ahead: from the end of a column to its successor in the next group of K. 0 when the matrix fits
// into a second-level cache of 1 MB. A few long columns are taken for a part of a larger triangle.
template <int K>
INLINE idx next_column(idx m, idx n, idx ld) {
  return m * max(n, m / 2) > 1 << 17 ? K * ld - m : 0;
}

template <int K>
INLINE void columns(CMat a, idx j, Run<const double> (&column)[K]) {
  for (int k = 0; k < K; ++k) column[k] = {&a(1, j + k)};
}
template <int K>
INLINE void factors(double alpha, CVec x, idx j, double (&t)[K]) {
  for (int k = 0; k < K; ++k) t[k] = alpha * x(j + k);
}

// The columns from j on, K at a time. Returns the next one.
template <class Update, int K, class Y>
INLINE idx add_groups(idx m, idx j, idx n, double alpha, CMat a, CVec x, Y y) {
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K];
    double t[K];
    columns(a, j, column), factors(alpha, x, j, t);
    add_columns<Update>(m, column, t, y, next_column<K>(m, n, a.ld));
  }
  return j;
}
// Every row takes the columns in their order, so the bits do not depend on the groups.
template <class Update = Chained<false>>
INLINE void add_in_turn(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  j = add_groups<Update, 8>(m, j, n, alpha, a, x, y);
  j = add_groups<Update, 4>(m, j, n, alpha, a, x, y);
  j = add_groups<Update, 2>(m, j, n, alpha, a, x, y);
  add_groups<Update, 1>(m, j, n, alpha, a, x, y);
}

// A part of a strided vector, kept together while the kernels work on it.
template <int N>
struct Piece {
  alignas(64) double p[N];

  INLINE Run<const double> read(CVec v, idx n) {
    for (idx i = 1; i <= n; ++i) p[i - 1] = v(i);
    return {p};
  }
  INLINE Run<double> edit(CVec v, idx n) { return read(v, n), Run<double>{p}; }
  INLINE void write(DVec v, idx n) const {
    for (idx i = 1; i <= n; ++i) v(i) = p[i - 1];
  }
};
constexpr idx piece_rows = 1000;

[[gnu::noinline, maybe_unused]] void gemv_by_pieces(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  Piece<piece_rows> piece;
  for (idx i = 1; i <= m; i += piece_rows) {
    const idx rows = min(piece_rows, m - i + 1);
    add_in_turn(rows, 1, n, alpha, a.from(i, 1), x, piece.edit(y.from(i), rows));
    piece.write(y.from(i), rows);
  }
}
INLINE void gemv_by_columns(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (y.inc == 1) add_in_turn(m, 1, n, alpha, a, x, {y.p});
  else gemv_by_pieces(m, n, alpha, a, x, y);
}

}  // namespace
