// Triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::TileRules {
  using Dot = tri::StartedDot<Order<4, 4, 16>>;
};

}  // namespace
