// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::TileRules {
  using Dot = tri::BlocksAndFoursDot;

  struct SolveLevel {
    idx rows, columns;
    double *packed, *panel;
  };
  using ProductLevel = SolveLevel;
};

}  // namespace
