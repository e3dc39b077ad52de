// Promised: how level 2 of tolv adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"

namespace {

struct Level2Facts : AlignedOrders {
  static constexpr bool strided_tpsv_differs = false;
};

}  // namespace
