// Reflectors of small order, applied with straight-line code.
#pragma once

#include "lapack_ps/table.hpp"

#define REFLECTOR_KERNELS(K)                                                                           \
  /* As dlarf, with v side by side. Up to order 10 there need be no work area. */                      \
  K(dlarfx, void, Side side, idx m, idx n, CArray v, double tau, DMat c, DArray work)                  \
  /* [x y] or [x y z] times the reflector of (1, v2) or (1, v2, v3). The increments are taken as 1. */ \
  K(drot2, void, idx n, DVec x, DVec y, double tau, double v2)                                         \
  K(drot3, void, idx n, DVec x, DVec y, DVec z, double tau, double v2, double v3)

LAPACK_TABLE(SmallReflectors, reflectors, REFLECTOR_KERNELS)
