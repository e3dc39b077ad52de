// The scaled sum of two trapezoids.
#pragma once

#include "lapack_ps/table.hpp"

// B := beta B + alpha A in the part that uplo names, U or L. With another letter nothing happens.
#define TRAPEZOID_KERNELS(K) \
  K(dlacpy2, void, char uplo, idx m, idx n, CMat a, double alpha, DMat b, double beta)

LAPACK_TABLE(Trapezoids, trapezoids, TRAPEZOID_KERNELS)
