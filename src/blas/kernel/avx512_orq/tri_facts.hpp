// Triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_cuts.hpp"

namespace {

struct TriFacts : WideCuts {
  static constexpr int vectors = 3;            // of right-hand sides, solved together in registers
  static constexpr bool sums_apart = false;    // the terms are summed before the right-hand side joins
  static constexpr bool divides_left = false;  // a solve from the left has no reciprocals
};

}  // namespace
