// Promised: how the vector routines of def differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : OrdersInTurn {
  static constexpr bool scales_by_one = true;
  static constexpr bool idamax_in_lanes = true;
};

}  // namespace
