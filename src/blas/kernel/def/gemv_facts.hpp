// Promised: how this set forms y += A (alpha x) and y += alpha A' x.
#pragma once

#include "blas/kernel/common/level2/gemv_seeded.hpp"

namespace {

// Eight products as two sums of four, the first one on top of y.
struct FourAndFour {
  template <class T>
  INLINE static T add(T y, const T (&a)[8], const T (&t)[8]) {
    T low = y + a[0] * t[0], high = a[4] * t[4];
    for (int k = 1; k < 4; ++k) low = low + a[k] * t[k], high = high + a[k + 4] * t[k + 4];
    return low + high;
  }
};
// The first row stands alone where a contiguous y begins between two 16-byte boundaries, and takes whole
// groups of columns in its own way.
INLINE void gemv_n(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (x.inc == 1 && y.inc == 1 && m > 2 && lead_to(y.p, 16) == 1) {
    const Run<double> row{y.p};
    add_groups<1, Chain>(1, add_groups<8, FourAndFour>(1, 1, n, alpha, a, x, row), n, alpha, a, x, row);
    --m, a = a.from(2, 1), y = y.from(2);
  }
  gemv_by_columns(m, n, alpha, a, x, y);
}
constexpr auto gemv_t = gemv_seeded<16>;

}  // namespace
