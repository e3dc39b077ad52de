// Promised: how level 2 of avx2 adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"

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

// Outside these two trees every term of a sum is a rounded product.
struct InTrees : Alignment {
  using Alignment::Alignment;

  using Group = Order<4, 1, 4, false>;
  using First = JoinedHalves;
  using Second = JoinedInOne;
  using Sequential = Order<1, 1, 1, false>;
  using Alternating = Order<2, 1, 2, false>;

  // Blocks of 32 terms, then of four. A sum that follows an alignment goes term by term unless it has a block
  // of 32; a contiguous one that follows none keeps its blocks apart from the start and the last terms.
  template <int Sign = 1, class A, class X>
  INLINE double single(idx n, A a, X x, double start, const double* aligned = nullptr) const {
    const bool follows = bytes != 0 && aligned != nullptr;
    const idx head = lead(aligned);
    if (follows && n < head + 32) return ordered_sum<Sequential, Sign>(n, a, x, start);
    if constexpr (!requires { x.inc; })
      if (!follows) return apart<Sign>(n, a, x, start);
    const idx most = head + round_down(n - head, 32);
    start = ordered_sum<Order<4, 8, 32, false>, Sign>(most, a, x, start, head);
    return ordered_sum<Group, Sign>(n - most, a.from(most + 1), x.from(most + 1), start);
  }
  template <int Sign, class A, class X>
  INLINE static double apart(idx n, A a, X x, double start) {
    const auto four = [&](idx i) { return Sign * load<4>(a, i) * load<4>(x, i); };
    V<4> p[8]{};
    idx i = 1;
    for (; i + 31 <= n; i += 32) UNROLLED for (int r = 0; r < 8; ++r) p[r] += four(i + 4 * r);
    V<4> sum = ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7]));
    SINGLY for (; i + 3 <= n; i += 4) sum += four(i);
    return ordered_sum<Sequential, Sign>(n - i + 1, a.from(i), x.from(i), start) + fold<4>(sum);
  }
};

struct Level2Facts : FusedOrders {
  static constexpr InTrees symv{32, 315}, sbmv{32, 177}, trmv{32, 589}, tbmv{32, 17}, trsv, tbsv{32, 29};

  using FourColumns = Split<Chain, Paired, 16>;
  static constexpr bool fuses_band_links = false;
  static constexpr bool blocks_take_lowest_address = true;

  using SharedRank2 = Split<Backwards, Chain, 4>;
  using StridedRank2 = Split<Backwards, Chain, 16>;
  using StridedPackedRank2 = Chain;
  static constexpr Alignment syr2{32, 182};
  INLINE static double last_rank2(double a, double alpha, double x, double y, bool twin) {
    return twin ? madd(2 * x, alpha * y, a) : madd(2 * alpha, x * y, a);
  }
};

}  // namespace
