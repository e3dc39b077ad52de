// The LU factorization of small matrices with complete pivoting.
#pragma once

#include "lapack_ps/table.hpp"

#define SMALL_KERNELS(K) K(dgetc2, Info, idx n, DMat a, Array<idx> ipiv, Array<idx> jpiv)

LAPACK_TABLE(Small, small, SMALL_KERNELS)
