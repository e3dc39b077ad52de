// Promised: how level 2 of brak3 adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"

namespace {

struct Level2Facts : CommonOrders {
  static constexpr InLanes sbmv{16};
  static constexpr bool lone_unknown_sums_upwards = true;
  INLINE static double last_rank2(double a, double alpha, double x, double y, bool twin) {
    return a + (twin ? 2 * x * y * alpha : 2 * alpha * x * y);
  }
};

}  // namespace
