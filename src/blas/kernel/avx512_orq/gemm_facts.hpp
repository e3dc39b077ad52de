// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/lent.hpp"
#include "blas/kernel/common/gemm/small.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 24, nr = 8, kr = 1;
  using Rows = Panels<Panel{24}, Panel{16}, Panel{8, 5}, Panel{4}, Panel{2}, Panel{1}>;
  using Columns = Panels<Panel{8, 6}, Panel{4}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel, Panel) { return {}; }
  static constexpr int versions = 2 | 8 | 32;
  static bool small(const blas::GemmCall& g) { return added_small(g); }
  static Blocks blocks(idx, idx, idx) { return {144, 4096, 336}; }
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
