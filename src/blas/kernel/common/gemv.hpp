// The general matrix-vector product.
#pragma once

#include "blas/kernel/common/sweep.hpp"

namespace {

// A part of a strided vector, kept together while the kernels work on it.
template <int N>
struct Piece {
  alignas(64) double p[N];

  // The run points into p, so it lasts only until the next read or the end of the piece. n may not
  // exceed N.
  INLINE Run<double> read(CVec v, idx n) {
    for (idx i = 1; i <= n; ++i) p[i - 1] = v(i);
    return {p};
  }
  INLINE void write(DVec v, idx n) const {
    for (idx i = 1; i <= n; ++i) v(i) = p[i - 1];
  }
};

template <int K>
INLINE void columns(CMat a, idx j, Run<const double> (&column)[K]) {
  for (int k = 0; k < K; ++k) column[k] = {&a(1, j + k)};
}

// y(i) takes the columns in their order: whatever their grouping, the bits are the same.
template <int K>
INLINE idx add_groups(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  // Stops when fewer than K columns are left and returns the first one not taken. With n = 15 the
  // eights take 1 to 8, the fours 9 to 12 and the ones 13 to 15.
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K];
    columns(a, j, column);
    double t[K];
    for (int k = 0; k < K; ++k) t[k] = alpha * x(j + k);
    add_columns<Chain>(m, column, t, y);
  }
  return j;
}
void gemv_n(idx m, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  idx j = add_groups<8>(m, 1, n, alpha, a, x, y);
  j = add_groups<4>(m, j, n, alpha, a, x, y);
  add_groups<1>(m, j, n, alpha, a, x, y);
}

template <int K>
INLINE idx sum_groups(idx m, idx j, idx n, double alpha, CMat a, Run<double> x, DVec y) {
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K];
    columns(a, j, column);
    double s[K]{};
    sum_columns<Order<2, 1, 2>>(m, column, x, s);
    // alpha multiplies the finished sum, so each call adds one rounded term to y(j + k).
    for (int k = 0; k < K; ++k) y(j + k) += alpha * s[k];
  }
  return j;
}
void gemv_t(idx m, idx n, double alpha, CMat a, Run<double> x, DVec y) {
  const idx j = sum_groups<4>(m, 1, n, alpha, a, x, y);
  sum_groups<1>(m, j, n, alpha, a, x, y);
}

// y := beta y. A zero beta does not look at y.
INLINE void scale(idx n, double beta, DVec y) {
  if (beta == 1) return;
  // Multiplying by zero would keep a NaN or an infinity in y as NaN.
  if (beta == 0)
    for (idx i = 1; i <= n; ++i) y(i) = 0;
  else
    for (idx i = 1; i <= n; ++i) y(i) = beta * y(i);
}

void xdgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m < 1 || n < 1) return;
  x = x.first(trans == NoTrans ? n : m), y = y.first(trans == NoTrans ? m : n);
  // Done once for the whole of y, since the kernels below only add to it, in the transposed case
  // once for each piece.
  scale(trans == NoTrans ? m : n, beta, y);
  if (alpha == 0) return;

  constexpr idx rows = 1000;
  Piece<rows> piece;
  for (idx i = 1; i <= m; i += rows) {
    // For m = 2500 the pieces start at rows 1, 1001 and 2001, and the last has 500 rows.
    const idx left = min(rows, m - i + 1);
    if (trans == NoTrans) {
      // A contiguous y needs no copy: the first pass hands over all m rows and returns.
      if (y.inc == 1) return gemv_n(m, n, alpha, a, x, {y.p});
      gemv_n(left, n, alpha, a.from(i, 1), x, piece.read(y.from(i), left));
      piece.write(y.from(i), left);
    } else {
      if (x.inc == 1) return gemv_t(m, n, alpha, a, {const_cast<double*>(x.p)}, y);
      gemv_t(left, n, alpha, a.from(i, 1), piece.read(x.from(i), left), y);
    }
  }
}

}  // namespace
