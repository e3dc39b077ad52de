// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

struct TriFacts : tri::NarrowTileRules {
  static constexpr idx order_on_stack = 64;
  static constexpr bool skips_zeros = false;
  static constexpr tri::Cut strips{4, 512, tri::Form::collect};  // the last level of a product from the right

  static tri::Cuts solve(const tri::Shape& s) {
    return NarrowTileRules::solve(s, (s.left ? s.order >= 500 : serv::cpuhasulx()) ? 1000 : 512);
  }
  static tri::Cuts multiply(const tri::Shape& s) {
    using enum tri::Form;
    if (s.left) return {{{128, 1000, serve_short_first}, {64, 1000, serve_short_first}}};
    return s.order <= 8 ? tri::Cuts{} : tri::Cuts{{{128, 512}, strips}};
  }

  struct SolveLevel {
    idx rows, columns, reads_rows;
    double *packed, *panel;
    tri::Unread panel_step;
  };
};

}  // namespace
