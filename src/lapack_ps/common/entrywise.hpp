// A loop whose turns do not depend on each other, for the vectors of the set at hand.
#pragma once

#include "blas/kernel/common/lanes.hpp"

namespace {

// With AVX2 some results are rounded in one way in whole vectors and in another in what these leave over.
constexpr bool rest_differs = Set::fused && Set::lanes == 4;

// step<L>(i) takes the entries i to i + L - 1 of 0 .. n-1: whole vectors first, then the rest one by one.
template <class Step>
INLINE void entrywise(idx n, Step step) {
  idx i = 0;
  for (; i + Set::lanes <= n; i += Set::lanes) step.template operator()<Set::lanes>(i);
#pragma clang loop vectorize(disable) unroll(disable)
  for (; i < n; ++i) step.template operator()<1>(i);
}

}  // namespace
