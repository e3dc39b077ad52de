// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

// Chooses how triangular solves and products group, divide and add, and lays out their level
// records. tri::Unread follows both pointers in the solve's record and separates them in the
// product's.
struct TriFacts : tri::TileRules {
  static constexpr idx group = 8;
  static constexpr tri::Subnormal subnormal = tri::Subnormal::unblocked_leaf;
  static constexpr bool divides_right = false;
  using Dot = tri::TwoEightsDot;

  struct SolveLevel {
    idx rows, columns;
    double *packed, *panel;
    tri::Unread extension;
  };
  struct ProductLevel {
    idx rows, columns;
    double* packed;
    tri::Unread packed_b;
    double* panel;
  };
};

}  // namespace
