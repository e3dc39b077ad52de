// The Bunch-Kaufman factorization, column by column and in panels. A lower triangle is factored from its
// first column on, an upper one from its last; `left` is the order of the block that is still to be factored.
#pragma once

#include "lapack/base/triangle.hpp"
#include "lapack_ps/table.hpp"

namespace lapack::ps {

struct Factored {
  idx columns;
  idx zero;  // the first column that was found to be zero, or 0
};

}  // namespace lapack::ps

// The first two factor all of A, and their name tells the triangle. Callers set info to 0.
//
// indefinite_panel factors nb - 1 or nb columns, or all if nb >= left, and leaves their update to the caller.
// That is L W', of the two matrices with n rows and min(nb, left) columns which lie side by side with the
// columns of A. The rows of L have all the panel's interchanges. It may be that part of A itself.
#define INDEFINITE_KERNELS(K)                                                                             \
  K(dsytrf_u_small, void, char, idx n, DMat a, Array<idx> ipiv, idx& info)                                \
  K(dsytrf_l_small, void, char, idx n, DMat a, Array<idx> ipiv, idx& info)                                \
  K(indefinite_columns, Factored, const WritableTriangle& a, idx left, Array<idx> ipiv, bool nan_is_zero) \
  K(indefinite_panel, Factored, const WritableTriangle& a, idx left, idx nb, Array<idx> ipiv, DMat l, DMat w)

LAPACK_TABLE(Indefinite, indefinite, INDEFINITE_KERNELS)
