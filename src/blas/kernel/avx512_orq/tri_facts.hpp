// Triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::TileRules {
  static constexpr idx group = 8;
  static constexpr tri::Subnormal subnormal = tri::Subnormal::unblocked_leaf;
  static constexpr bool divides_right = false;
  using Dot = tri::TwoEightsDot;
};

}  // namespace
