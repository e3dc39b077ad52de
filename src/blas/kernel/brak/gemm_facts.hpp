// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/lent.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 4, nr = 4, kr = 4;
  using Rows = Panels<Panel{4}, Panel{4, 3}, Panel{4, 2, 2}, Panel{4, 1, 1}>;
  using Columns = Panels<Panel{4}, Panel{2}, Panel{1}>;
  // The last one to three rows have their steps in the lanes.
  static constexpr Chains chains(Panel p, Panel q) {
    if (p.least == 4) return {};
    if (q.width == 4) return {2, 2};
    return {p.used == 1 ? 8 : 2, 8};
  }
  static constexpr int versions = 2 | 4 | 8 | 16 | 32 | 64 | 256;
  static bool small(const blas::GemmCall& g) {
    if (added_in_turn(g)) return true;
    const bool thin = g.alpha != 0 && (g.m < 4 || g.n < 4 || g.k < 4);
    if (thin) unblocked(g);
    return thin;
  }
  static Blocks blocks(idx, idx, idx k) { return {192, 4096, block_depth(k, 256, kr)}; }
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
