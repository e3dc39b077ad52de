// Real and complex vectors alike: lengths, products and sums.
#pragma once

#include "blas/blas.hpp"
#include "lapack/kernel/schur/complex.hpp"

namespace lapack::schur {

// A real vector has one column, a complex one two.
inline double length_of(idx n, idx parts, CMat x) {
  return dlapy2(blas::dnrm2(n, x.down(1, 1)), parts == 2 ? blas::dnrm2(n, x.down(1, 2)) : 0);
}

// y^H x for a real x.
inline Complex product_of(idx n, idx parts, CMat y, CVec x) {
  return {blas::xddot(n, y.down(1, 1), x), parts == 2 ? -blas::xddot(n, y.down(1, 2), x) : 0};
}

// y := y + factor x
inline void add(idx n, Complex factor, Parts x, Parts y) {
  const DVec re = x.columns.down(1, 1), im = x.columns.down(1, 2);
  blas::xdaxpy(n, factor.re, re, y.columns.down(1, 1));
  if (x.count == 1) return;
  blas::xdaxpy(n, -factor.im, im, y.columns.down(1, 1));
  blas::xdaxpy(n, factor.im, re, y.columns.down(1, 2));
  blas::xdaxpy(n, factor.re, im, y.columns.down(1, 2));
}

// y := op(A) x
inline void multiply(Op op, idx n, CMat a, Parts x, Parts y) {
  for (idx k = 1; k <= x.count; ++k)
    blas::xdgemv(op, n, n, 1, a, x.columns.down(1, k), 0, y.columns.down(1, k));
}

}  // namespace lapack::schur
