// Promised: how the vector routines of avx2 differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

// Fixes the order in which sums are added, since another order would round differently. Most sums
// run through by_fours; long contiguous dot products use fused chains instead, and repeated
// operands go one by one.
struct Level1Facts : CommonLevel1 {
  static constexpr bool skips_zero_axpy = false;
  static constexpr bool singles_upwards = true;

  // The last three or fewer are summed apart.
  template <class T>
  INLINE static double by_fours(const T& t, idx n) {
    // Eight vectors of four take blocks of 32 terms, are joined into one, and that one takes the
    // fours: 39 terms split into 32, 4 and 3.
    Sums<4> s = Sums<4, 8>{n}.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined().take(t, Into<0>{});
    return fold<4>(s.sum[0]) + s.rest(t, 0);
  }
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    if (n < 2048) return by_fours(t, n);
    return fused_chains(t, n).split<2, 4>().take(t, Into<0>{}).joined().total(t);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    return repeats(t) ? one_by_one(t, n) : by_fours(t, n);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    return paired_magnitudes(t, Sums<8>{n}).total(t);
  }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) { return by_fours(t, n); }
  INLINE static double dsdot(const Products<Run<const float>>& t, idx n) {
    // The blocks shrink from eight terms to four, two and one, so 15 terms go as 8 + 4 + 2 + 1.
    return Sums<4, 2>{n}
        .take(t, Into<0, 1>{})
        .joined()
        .take(t, Into<0>{})
        .halved()
        .take(t, Into<0>{})
        .total(t);
  }
  INLINE static double dsdot(const Products<Vec<const float>>& t, idx n) {
    return Sums<1, 2>{n}.take(t, Into<0, 1>{}).joined().total(t);
  }
};

}  // namespace
