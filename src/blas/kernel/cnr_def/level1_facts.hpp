// Promised: how the vector routines of cnr_def differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : OrdersInTurn {
  static constexpr bool scales_by_one = true;
};

}  // namespace
