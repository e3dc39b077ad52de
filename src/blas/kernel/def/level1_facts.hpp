// How the vector routines of def differ from those of other sets.
#pragma once

#include "blas/kernel/common/reduction.hpp"

namespace {

struct Level1Facts : OrdersInTurn {
  static constexpr bool scales_by_one = true;
};

}  // namespace
