// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/lent.hpp"
#include "blas/kernel/common/gemm/nocopy.hpp"
#include "blas/kernel/common/gemm/unblocked.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 8, nr = 4, kr = 1;
  using Rows = Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  using Columns = Panels<Panel{4}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel p, Panel q) {
    return p.width <= 4 && q.width == 1 ? Chains{2, 4} : Chains{};
  }
  static constexpr idx thin = 9, tall = 70;
  static constexpr int versions = 2 | 8 | 32 | 128;
  static bool small(const blas::GemmCall& g) {
    if (multiplied_in_place<GemmFacts>(g)) return true;
    const bool thin = g.alpha != 0 && (g.m < 8 || g.n < 4);
    if (thin) unblocked(g);
    return thin;
  }
  static Blocks blocks(idx, idx, idx k) { return {192, 4096, block_depth(k, 256)}; }
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
