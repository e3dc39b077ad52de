// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::NarrowTileRules {
  static tri::Cuts solve(const tri::Shape& s) { return NarrowTileRules::solve(s, s.left ? 1000 : 512); }

  struct SolveLevel {
    idx rows, columns;
    tri::Unread strip;
    double* packed;
    tri::Unread spare;
    double* panel;
    tri::Unread rest[3];
  };
  struct ProductLevel {
    idx rows, columns, reads_rows;
    double* packed;
    tri::Unread of_solves[3];
    double* panel;
    tri::Unread areas_set;
  };
};

}  // namespace
