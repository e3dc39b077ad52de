// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

// Names the order in which triangular solves and products add their dot products, and lays out one
// record per blocking level for each of the two.
struct TriFacts : tri::TileRules {
  using Dot = tri::StartedDot<Order<4, 4, 16>>;

  struct SolveLevel {
    idx rows, columns, reads_rows;
    double *packed, *panel;
    tri::Unread extension;
  };
  struct ProductLevel {
    idx rows, columns, reads_rows;
    double* packed;
    tri::Unread packed_b;
    double* panel;
    tri::Unread side;
  };
};

}  // namespace
