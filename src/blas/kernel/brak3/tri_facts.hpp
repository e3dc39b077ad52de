// Triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::NarrowTileRules {
  static tri::Cuts solve(const tri::Shape& s) { return NarrowTileRules::solve(s, s.left ? 1000 : 512); }
};

}  // namespace
