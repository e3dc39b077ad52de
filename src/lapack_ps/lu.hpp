// The innermost steps of the LU factorization; they have no outer forms.
#pragma once

#include "lapack_ps/table.hpp"

#define LU_KERNELS(K)                                                                            \
  /* Factors m >= n rows of up to leaf_columns columns; the first zero on the diagonal, or 0. */ \
  K(lu_leaf, idx, idx m, idx n, DMat a, Array<idx> ipiv)                                         \
  /* What a factored panel l, m x k, does to n columns beside it that have its interchanges. */  \
  K(lu_update, void, idx m, idx n, idx k, CMat l, DMat b)

LAPACK_TABLE(Lu, lu, LU_KERNELS)

namespace lapack::ps {

inline constexpr int leaf_columns = 10;
inline constexpr int panel_unit = 8, thin_panel = 96;  // lu_update takes multiples of the one up to the other

}  // namespace lapack::ps
