// Promised: how the vector routines of brak differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : CommonLevel1 {
  static constexpr bool upwards = true;
  static constexpr bool dot_needs_grid = true, asum_needs_grid = true;
  static constexpr bool idamax_in_lanes = true;
  static constexpr bool nan_in_z = true;

  // Neighbouring sums are joined first.
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    Sums<2, 2> s = Sums<4>{n}.take(t, Into<0>{}).spread(t, 4).split<2, 2>();
    return fold<2>(s.sum[0]) + fold<2>(s.sum[1]);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    Sums<2, 2> s = Sums<4>{n}.take(t, Into<0>{}).split<2, 2>().take(t, Into<0>{}).ones(t);
    return fold<2>(s.sum[0]) + fold<2>(s.sum[1]);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    Sums<2, 4> pairs = Sums<8>{n}.ones(t, sse_lead(t.x.p)).take(t, Into<0>{}).split<2, 4>();
    return pairs.take(t, Into<0, 1>{}).take(t, Into<0>{}).ones(t).joined().total(t);
  }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) {
    return Sums<4>{n}.take(t, Into<0>{}).split<2, 2>().take(t, Into<0>{}).ones(t).joined().total(t);
  }
};

}  // namespace
