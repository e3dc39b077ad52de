// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::PairRules {
  static constexpr bool divides_left = true;

  static tri::Cuts solve(const tri::Shape& s) {
    if (!s.left) return PairRules::solve(s);
    return s.transposed ? tri::Cuts{{{64}, {32}}} : tri::Cuts{{{64, 1024}, {16, 1024}}};
  }
};

}  // namespace
