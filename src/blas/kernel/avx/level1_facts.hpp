// Promised: how the vector routines of avx differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : OrdersByPairs {
  static constexpr bool singles_upwards = true;
  static constexpr bool idamax_in_lanes = true;

  template <class T>
  INLINE static double sixteen_sums(const T& t, idx n) {
    return Sums<4, 4>{n}.take(t, Into<0, 1, 2, 3>{}).joined().total(t);
  }
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    return n < 2048 ? sixteen_sums(t, n) : OrdersByPairs::dot(t, n);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    return repeats(t) ? one_by_one(t, n) : sixteen_sums(t, n);
  }
  INLINE static double dsdot(const Products<Run<const float>>& t, idx n) {
    return Sums<4>{n}.take(t, Into<0>{}).halved().take(t, Into<0>{}).total(t);
  }
  INLINE static double dsdot(const Products<Vec<const float>>& t, idx n) { return one_by_one(t, n); }
};

}  // namespace
