// The matrix product.
#pragma once

#include "blas/kernel/common/gemm_blocked.hpp"
#include "blas/kernel/common/gemm_variants.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 8, nr = 30, kr = 8;
  using Rows = Panels<Panel{8, 1}>;
  // A last panel with few columns costs only the columns that it needs, by sixes.
  using Columns =
      Panels<Panel{30, 25}, Panel{30, 19, 24}, Panel{30, 13, 18}, Panel{30, 7, 12}, Panel{30, 1, 6}>;
  static constexpr bool two_chains(int, int) { return false; }
  static constexpr int versions = 2 | 8 | 32;
  static Blocks blocks(idx, idx, idx) { return {4096, 120, 336}; }
};

using Blocked = BlockedProduct<GemmFacts>;
struct Product : Blocked, OwnProduct<Blocked> {};

}  // namespace
