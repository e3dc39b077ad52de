// Promised: how the vector routines of tolv differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : OrdersInTurn {
  static constexpr bool dot_needs_grid = true;
  static constexpr bool nan_in_z = true;
  static constexpr NanScale nan_scale = NanScale::left;

  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    // Where the phases differ the vectors begin at once, and there is no step of four.
    const bool same = same_phase(t.x.p, t.y.p, 16);
    Sums<2, 4> pairs = Sums<8>{n}.ones(t, same ? sse_lead(t.x.p) : 0).take(t, Into<0>{}).split<2, 4>();
    if (same) pairs.take(t, Into<0, 1>{});
    return pairs.take(t, Into<0>{}).ones(t).joined_in_turn().total(t);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) { return one_by_one(t, n); }
};

}  // namespace
