// How level 2 of avx2 adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"

namespace {

// Blocks of four vectors, of which two round their products and the others join them without.
struct JoinedHalves {
  static constexpr int lanes = 4, block = 16;
  static constexpr bool fused = false;
  static constexpr int vectors(int) { return 2; }
  INLINE static void add(int, V<4>* sum, const V<4> (&a)[4], const V<4> (&x)[4]) {
    for (int e = 0; e < 2; ++e) sum[e] = sum[e] + madd(a[e], x[e], a[e + 2] * x[e + 2]);
  }
};
struct JoinedInOne : JoinedHalves {
  static constexpr int vectors(int) { return 1; }
  INLINE static void add(int, V<4>* sum, const V<4> (&a)[4], const V<4> (&x)[4]) {
    sum[0] = madd(a[2], x[2], madd(a[0], x[0], sum[0])) + madd(a[3], x[3], a[1] * x[1]);
  }
};

template <int Sign, class A, class X>
struct RoundedProducts {
  A a;
  X x;
  template <int W>
  INLINE V<W> add(V<W> sum, idx i) const {
    return sum + Sign * load<W>(a, i) * load<W>(x, i);
  }
};

struct Level2Facts : CommonOrders {
  static constexpr Alignment symv{32, 315}, sbmv{32, 177}, syr2{32, 182};
  static constexpr Alignment trmv{32, 589}, tbsv{32, 29}, tbmv{32, 17};

  using Group = Order<4, 1, 4, false>;
  using Half = JoinedHalves;
  using First = JoinedHalves;
  using Second = JoinedInOne;
  using Alternating = Order<2, 1, 2, false>;
  using Sequential = Order<1, 1, 1, false>;

  // Blocks of 32, then of four. A contiguous sum keeps them apart from its start and the last terms, unless
  // it follows an alignment: then one too short for that goes term by term.
  template <int Sign = 1, class A, class X>
  INLINE static double single(idx n, A a, X x, double start, Alignment at = {},
                              const double* aligned = nullptr) {
    constexpr Into<0, 1, 2, 3, 4, 5, 6, 7> eight;
    const RoundedProducts<Sign, A, X> t{a, x};
    Sums<4, 8> sums{n};
    const idx lead = lead_to(aligned, at.bytes);
    if (at.bytes != 0 && n < lead + 32) return sums.rest(t, start);
    if constexpr (!requires { x.inc; })
      if (at.bytes == 0) {
        Sums<4> apart = sums.take(t, eight).joined().take(t, Into<0>{});
        return apart.rest(t, start) + fold<4>(apart.sum[0]);
      }
    sums.lane(0) = start;
    Sums<4> rest = sums.ones(t, lead).take(t, eight).joined();
    rest.sum[0] = V<4>{fold<4>(rest.sum[0])};
    return rest.take(t, Into<0>{}).total(t);
  }

  using FourRows = Split<Chain, Paired, 16>;
  using SharedRank2 = Split<Backwards, Chain, 4>;
  using StridedRank2 = Split<Backwards, Chain, 16>;
  static constexpr bool fuses_band_links = false;
  INLINE static double last_rank2(double a, double alpha, double x, double y) {
    return reproducible() ? madd(2 * x, alpha * y, a) : madd(2 * alpha, x * y, a);
  }
};

}  // namespace
