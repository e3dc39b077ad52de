// One triangle of C under a symmetric update: its diagonal blocks, and the rectangles beside them, which are
// matrix products.
#pragma once

#include "blas/kernel/common/lanes.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

// C := alpha op(A) op(B)^T + beta C, with k columns in op(A) and op(B).
struct Update {
  Uplo uplo;
  Op trans;
  idx k;
  double alpha;
  CMat a, b;
  double beta;
  DMat c;

  // The rows of op(X) from row i on.
  INLINE CMat rows(CMat x, idx i) const { return trans == NoTrans ? x.from(i, 1) : x.from(1, i); }
  // The part of the update from diagonal element i on.
  INLINE Update from(idx i) const {
    return {uplo, trans, k, alpha, rows(a, i), rows(b, i), beta, c.from(i, i)};
  }
  // What the triangle of order n holds of the `columns` columns from i on, outside their diagonal block.
  void beside(idx i, idx columns, idx n) const {
    const idx from = uplo == Upper ? 1 : i + columns, height = uplo == Upper ? i - 1 : n - from + 1;
    if (height > 0)
      blas::SET::gemm.xdgemm(trans, other(trans), height, columns, k, alpha, rows(a, from), rows(b, i), beta,
                             c.from(from, i));
  }
};

struct Rows {
  idx first, last;
};
// The rows of column j that belong to a triangle of order n.
INLINE Rows triangle_rows(Uplo uplo, idx j, idx n) { return uplo == Upper ? Rows{1, j} : Rows{j, n}; }

INLINE void scale(double beta, idx n, double* x) {
  if (beta == 0)
    for (idx i = 0; i < n; ++i) x[i] = 0;
  else
    for (idx i = 0; i < n; ++i) x[i] *= beta;
}
void scale_triangle(Uplo uplo, idx n, double beta, DMat c) {
  if (beta == 1) return;
  for (idx j = 1; j <= n; ++j) {
    const Rows rows = triangle_rows(uplo, j, n);
    scale(beta, rows.last - rows.first + 1, &c(rows.first, j));
  }
}

}  // namespace
