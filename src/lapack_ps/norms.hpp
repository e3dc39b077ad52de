// Norms of general and symmetric matrices on the calling thread, and the sums of error bounds.
#pragma once

#include "lapack_ps/table.hpp"

#define NORM_KERNELS(K)                                                \
  K(xdlange, double, char norm, idx m, idx n, CMat a, DArray work)     \
  K(xdlansy, double, char norm, char uplo, idx n, CMat a, DArray work) \
  /* w := w + factor |x| */                                            \
  K(add_magnitudes, void, idx n, double factor, CArray x, DArray w)    \
  /* |x|' |y| */                                                       \
  K(dot_magnitudes, double, idx n, CArray x, CArray y)

LAPACK_TABLE(Norms, norms, NORM_KERNELS)
