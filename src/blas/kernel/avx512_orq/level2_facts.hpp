// How level 2 of avx512_orq adds where it differs from most sets.
#pragma once

#include <immintrin.h>

#include "blas/kernel/common/level2/orders.hpp"

namespace {

// Eight sums a column take all rows in turn, and its start comes last.
struct EightSums : Order<8, 1, 8> {
  template <class Update, int Sign, int K, class Y, class X>
  INLINE static void pass(idx rows, const Run<const double> (&a)[K], const double (&t)[K], Run<Y> y, Run<X> x,
                          double (&s)[K], idx next) {
    V<8> sum[K]{};
    const auto step = [&](idx i, __mmask8 mask) {
      fetch_ahead(i, rows, a, next);
      const auto some = [&](const double* p) { return V<8>(_mm512_maskz_loadu_pd(mask, p)); };
      const V<8> xi = some(&x(i));
      V<8> column[K], factor[K];
      for (int k = 0; k < K; ++k) {
        column[k] = some(&a[k](i)), factor[k] = splat<8>(t[k]);
        sum[k] = madd(Sign * column[k], xi, sum[k]);
      }
      if constexpr (!__is_same(Update, void))
        _mm512_mask_storeu_pd(&y(i), mask, Update::add(some(&y(i)), column, factor));
    };
    idx i = 1;
    for (; i + 7 <= rows; i += 8) step(i, 0xFF);
    if (i <= rows) step(i, (1 << (rows - i + 1)) - 1);
    for (int k = 0; k < K; ++k) s[k] += fold<8>(sum[k]);
  }
};

struct Level2Facts : CommonOrders {
  using Group = EightSums;
  using Half = EightSums;
  using PackedRows = Chain;
  using SharedRank2 = Chain;
  using StridedRank2 = Backwards;
  INLINE static double last_rank2(double a, double alpha, double x, double y) {
    return madd(2 * x, alpha * y, a);
  }
};

}  // namespace
