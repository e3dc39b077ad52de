// Triangular solves and products.
#pragma once

#include "blas/kernel/common/tri_cuts.hpp"

namespace {

struct TriFacts : WideCuts {
  static constexpr int unknowns = 4, vectors = 3;  // the block of sums in registers
  static constexpr bool sums_apart = false;
  static constexpr bool divides(bool) { return false; }
};

}  // namespace
