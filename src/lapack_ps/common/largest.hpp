// The search for a pivot that passes over NaNs.
#pragma once

#include "blas/kernel/common/lanes.hpp"

namespace {

// The largest |x(i)|, or -1 when all are NaN.
INLINE double largest_of(idx n, const double* x) {
  constexpr int W = Set::lanes;
  V<W> lanes = splat<W>(-1);
  idx i = 0;
  for (; i + W <= n; i += W) {
    const V<W> v = __builtin_elementwise_abs(load<W>(x + i));
    lanes = v > lanes ? v : lanes;
  }
  double largest = -1;
  for (int l = 0; l < W; ++l) largest = max(largest, lanes[l]);
  for (; i < n; ++i) largest = max(largest, __builtin_fabs(x[i]));
  return largest;
}

}  // namespace
