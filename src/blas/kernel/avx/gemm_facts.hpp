// The matrix product.
#pragma once

#include "blas/kernel/common/gemm_blocked.hpp"
#include "blas/kernel/common/gemm_variants.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 8, nr = 4, kr = 1;
  using Rows = Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  using Columns = Panels<Panel{4}, Panel{2}, Panel{1}>;
  static constexpr bool two_chains(int h, int w) { return h <= 4 && w == 1; }
  static constexpr idx thin = 9, tall = 70;
  static constexpr int versions = 2 | 8 | 32 | 128;
  static Blocks blocks(idx, idx, idx k) { return {192, 4096, block_depth(k, 256)}; }
};

using Blocked = BlockedProduct<GemmFacts>;
struct Product : Blocked, OwnProduct<Blocked> {};

}  // namespace
