// The Cholesky factorization of small matrices.
#pragma once

#include "lapack_ps/table.hpp"

// The name tells the triangle, not the letter. Only a pivot that is not positive writes info. It is left on
// the diagonal, and all behind its row of U, or its column of L, is as it was.
#define CHOLESKY_KERNELS(K)                               \
  K(dpotrf_u_small, void, char, idx n, DMat a, idx& info) \
  K(dpotrf_l_small, void, char, idx n, DMat a, idx& info)

LAPACK_TABLE(Cholesky, cholesky, CHOLESKY_KERNELS)

namespace lapack::ps {

inline constexpr idx cholesky_leaf = 128;  // up to this order they work in tiles, beyond it column by column

}  // namespace lapack::ps
