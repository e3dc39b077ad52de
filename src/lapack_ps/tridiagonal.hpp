// Tridiagonal systems: the loops whose products are fused where the processor can.
#pragma once

#include "lapack_ps/table.hpp"

// B := X. The first two take the factors of dpttrf and dgttrf, and multiply by the reciprocals of d when
// there are four columns or more. dgtsv_small is dgtsv without checks.
#define TRIDIAGONAL_KERNELS(K)                                                                  \
  K(dptts2, void, idx n, idx nrhs, CArray d, CArray e, DMat b)                                  \
  K(dgtts2, void, bool transposed, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2, \
    Array<const idx> ipiv, DMat b)                                                              \
  K(dgtsv_small, Info, idx n, idx nrhs, DArray dl, DArray d, DArray du, DMat b)

LAPACK_TABLE(Tridiagonal, tridiagonal, TRIDIAGONAL_KERNELS)
