// The kernels of the reductions to tridiagonal form. Those named _nb work on a block of n columns of a
// symmetric matrix of order m: the last of an upper triangle or the first of a lower one. Their vectors are
// contiguous whatever the increments say, and the order of their roundings is part of a set's result.
#pragma once

#include "lapack/base/triangle.hpp"
#include "lapack_ps/table.hpp"

#define SYMMETRIC_KERNELS(K)                                                                                 \
  /* y := beta y + alpha A x */                                                                              \
  K(dsymv_nb, void, Uplo uplo, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y)              \
  /* A := A + alpha (x y' + y x') */                                                                         \
  K(dsyr2_nb, void, Uplo uplo, idx m, idx n, double alpha, CVec x, CVec y, DMat a)                           \
  /* C := C - A B' - B A' with k columns in A and B; the pointers are not used */                            \
  K(dsyr2k_nb, void, Uplo uplo, const char* trans, idx m, idx k, idx n, const double* alpha, CMat a, CMat b, \
    const double* beta, DMat c)                                                                              \
  /* y := y + what the columns first to last of a full or packed triangle give to A x, in any order */       \
  K(add_product, void, const Triangle& a, idx first, idx last, bool backwards, CArray x, DArray y)

LAPACK_TABLE(Symmetric, symmetric, SYMMETRIC_KERNELS)
