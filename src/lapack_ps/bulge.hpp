// The step of the bulge chase that takes a band to tridiagonal form.
#pragma once

#include "lapack_ps/table.hpp"

// H = I - tau v v' of order n meets a lower triangle whose diagonal block begins at A: the `left` columns
// before that block from the left, the block from both sides, and the `below` rows under it from the right.
// `work` holds n numbers. The result does not depend on addresses.
#define BULGE_KERNELS(K) \
  K(reflect_bulge, void, idx n, idx left, idx below, double tau, CArray v, DMat a, DArray work)

LAPACK_TABLE(Bulge, bulge, BULGE_KERNELS)
