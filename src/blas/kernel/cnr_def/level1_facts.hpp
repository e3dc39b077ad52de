// How the vector routines of cnr_def differ from those of other sets.
#pragma once

#include "blas/kernel/common/reduction.hpp"

namespace {

struct Level1Facts : OrdersInTurn {
  static constexpr bool scales_by_one = true;    // SCAL multiplies even by 1
  static constexpr bool skips_zero_axpy = true;  // AXPY returns for a zero factor
  static constexpr bool fuses_norm = false;      // NRM2 adds its squares unrounded
  INLINE static bool fuses_axpy(idx, CVec, DVec) { return false; }
};

}  // namespace
