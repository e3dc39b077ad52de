// The orders in which this set's level 2 adds.
#pragma once

#include "blas/kernel/common/orders.hpp"

namespace {

struct Level2Facts {
  // Where the sums of each routine begin their whole vectors.
  static constexpr Alignment symv{16};
  static constexpr Alignment spmv{16};
  static constexpr Alignment sbmv{16};
  static constexpr Alignment trmv{16};
  static constexpr Alignment tpmv{16};
  static constexpr Alignment tpsv{16};
  static constexpr Alignment trsv{16};
  static constexpr Alignment tbsv{16};
  static constexpr Alignment tbmv{16};
  static constexpr Alignment gbmv{16};

  // A strided packed solve takes the unknowns of a group in another order than a contiguous one.
  static constexpr bool tpsv_strided_order = false;
  // How a row takes the products of four columns at once, and an element those of a rank-2 update that its
  // neighbour column shares.
  using FourRows = Chain;
  using SharedRank2 = SumFirst;
  // The last diagonal element of a lower triangle after a rank-2 update.
  INLINE static double last_rank2(double a, double alpha, double x, double y) {
    return a + 2 * x * y * alpha;
  }
};

}  // namespace
