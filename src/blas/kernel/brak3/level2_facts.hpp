// How level 2 of brak3 adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"

namespace {

struct Level2Facts : CommonOrders {
  static constexpr Alignment sbmv{16};
  INLINE static double last_rank2(double a, double alpha, double x, double y) {
    return a + (reproducible() ? 2 * x * y * alpha : 2 * alpha * x * y);
  }
};

}  // namespace
