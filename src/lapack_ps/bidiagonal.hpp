// The two large products of a step of the bidiagonal reduction in one pass over A. No outer form.
#pragma once

#include "lapack_ps/table.hpp"

#define BIDIAGONAL_KERNELS(K)                                                                             \
  /* For each column a of A: y := tau (y + a' v), row += a(1) - y, sum += row a. A.ld may be negative, */ \
  /* and y and row begin at their first element whatever their increments. */                             \
  K(both_products, void, idx m, idx n, CMat a, CArray v, double tau, DVec y, DVec row, DArray sum)

LAPACK_TABLE(Bidiagonal, bidiagonal, BIDIAGONAL_KERNELS)
