// Many sweeps of plane rotations at once; kernel/rotations/sweeps.hpp tells what they are. No outer form.
#pragma once

#include "lapack_ps/table.hpp"

#define SWEEP_KERNELS(K)                                                                                    \
  /* k sweeps over n columns (Left: rows) of A, each `length` long. `strip` has room for n * strip_unit. */ \
  K(apply_sweeps, void, Side side, bool backward, idx length, idx n, idx k, CMat cs, DMat a, double* strip) \
  /* How much of that length it takes at a time. */                                                         \
  K(strip_unit, idx)

LAPACK_TABLE(Sweeps, sweeps, SWEEP_KERNELS)
