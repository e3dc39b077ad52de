// How level 2 of brak adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"

namespace {

struct Level2Facts : CommonOrders {
  static constexpr Alignment symv{16}, spmv{16}, sbmv{16}, trmv{16}, tpmv{16};
  static constexpr Alignment tpsv{16}, trsv{16}, tbsv{16}, tbmv{16}, gbmv{16};
};

}  // namespace
