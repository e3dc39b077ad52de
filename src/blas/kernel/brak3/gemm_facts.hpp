// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/lent.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 2, nr = 8, kr = 4;
  using Rows = Panels<Panel{2}, Panel{2, 1, 1}>;
  using Columns = Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  // An odd last row has its steps in the lanes.
  static constexpr Chains chains(Panel p, Panel q) {
    if (p.used == 2) return {};
    return q.width >= 4 ? Chains{2, 2} : Chains{8, 8};
  }
  static constexpr int versions = 2 | 4 | 8 | 16 | 32 | 64;
  static bool small(const blas::GemmCall& g) {
    if (added_in_turn(g)) return true;
    const bool thin = g.alpha != 0 && (g.m < 2 || g.n < 8 || g.k < 4);
    if (thin) unblocked(g);
    return thin;
  }
  static Blocks blocks(idx, idx, idx k) { return {192, 4096, block_depth(k, 256, kr)}; }
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
