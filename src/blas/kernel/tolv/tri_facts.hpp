// Triangular solves and products.
#pragma once

#include "blas/kernel/common/tri_cuts.hpp"

namespace {

struct TriFacts : WideCuts {
  static constexpr int unknowns = 2, vectors = 4;  // the block of sums in registers
  static constexpr bool sums_apart = false;
  static constexpr bool divides(bool) { return false; }
};

}  // namespace
