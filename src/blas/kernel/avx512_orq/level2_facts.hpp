// Promised: how level 2 of avx512_orq adds where it differs from most sets.
#pragma once

#include <immintrin.h>

#include "blas/kernel/common/level2/facts.hpp"

namespace {

// Eight sums a column take all rows in turn, and its start comes last. Which sum takes the first row does not
// show in their total, so the vectors may begin where the lines of the operands do.
struct EightSums : Order<8, 1, 8> {
  template <class Update, int Sign, int K, class Y, class X>
  INLINE static void pass(idx rows, const Contiguous (&a)[K], const double (&t)[K], Run<Y> y, Run<X> x,
                          double (&s)[K], idx next) {
    constexpr bool updates = !__is_same(Update, void);
    V<8> sum[K]{};
    // The rows from i + skipped to before i + end. Masked stores would hold up the loads that follow them.
    const auto some = [&](idx i, idx skipped, idx end) INLINED {
      const __mmask8 mask = (1 << end) - (1 << skipped);
      const V<8> xi = _mm512_maskz_loadu_pd(mask, &x(i));
      for (int k = 0; k < K; ++k)
        sum[k] = _mm512_mask3_fmadd_pd(Sign * _mm512_maskz_loadu_pd(mask, &a[k](i)), xi, sum[k], mask);
      if constexpr (updates)
        each<4>(
            i + end - 1, [&]<int W>(Width<W>, idx i) { update_rows<Update, W>(i, a, t, y); }, i + skipped);
    };
    idx i = 1;
    if (rows >= 64) {  // shorter ones do not repay the extra step
      const double* most =
          same_phase(a[0].p, a[K - 1].p, 64) && same_phase(a[0].p, a[K / 2].p, 64) ? a[0].p : y.p;
      const idx past = reinterpret_cast<std::uintptr_t>(most) / 8 % 8;
      if (past > 0) some(1 - past, past, 8), i = 9 - past;
    }
    // From memory, a pass that both updates and sums is a few percent faster with loads of half a line.
    if constexpr (updates) SINGLY for (; next != 0 && i + 7 <= rows; i += 8) {
        fetch_ahead<true>(i, rows, a, next);
        V<8> column[K], factor[K];
        for (int k = 0; k < K; ++k) {
          V<4> low = load<4>(a[k], i), high = load<4>(a[k], i + 4);
          asm("" : "+x"(low), "+x"(high));
          column[k] = __builtin_shufflevector(low, high, 0, 1, 2, 3, 4, 5, 6, 7), factor[k] = splat<8>(t[k]);
          sum[k] = madd(Sign * column[k], load<8>(x, i), sum[k]);
        }
        store<8>(y, i, Update::add(load<8>(y, i), column, factor));
      }
    SINGLY for (; i + 7 <= rows; i += 8) {
      fetch_ahead<updates>(i, rows, a, next);
      const V<8> xi = load<8>(x, i);
      for (int k = 0; k < K; ++k) sum[k] = madd(Sign * load<8>(a[k], i), xi, sum[k]);
      if constexpr (updates) update_rows<Update, 8>(i, a, t, y);
    }
    if (i <= rows) some(i, 0, rows - i + 1);
    for (int k = 0; k < K; ++k) s[k] += rows > 0 ? fold<8>(sum[k]) : 0;
  }
};
struct InEights : InLanes {
  using Group = EightSums;
  using First = EightSums;
};
// The columns of a band are often short: blocks of 32 would leave most of their terms to go one by one.
struct InVectors : InLanes {
  using First = GroupSum;
  using Second = GroupSum;
  template <int Sign = 1, class A, class X>
  INLINE double single(idx n, A a, X x, double start, const double* = nullptr) const {
    return ordered_sum<Order<8, 2, 16>, Sign>(n, a, x, start);
  }
};

// No sum follows an address, with or without a reproducibility mode.
struct Level2Facts : FusedOrders {
  static constexpr InEights symv{}, spmv{}, sbmv{}, trmv{}, tpmv{};
  static constexpr InVectors gbmv{}, tbmv{}, tbsv{};

  using SharedRank2 = Chain;
  using StridedRank2 = Chain;
  using StridedPackedRank2 = Backwards;
  INLINE static double last_rank2(double a, double alpha, double x, double y, bool) {
    return madd(2 * x, alpha * y, a);
  }
};

}  // namespace
