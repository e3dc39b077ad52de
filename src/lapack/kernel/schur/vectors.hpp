// What the drivers and the condition numbers do with finished eigenvectors.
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

}  // namespace lapack::schur
