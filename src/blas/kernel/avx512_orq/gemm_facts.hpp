// The matrix product.
#pragma once

#include "blas/kernel/common/gemm_blocked.hpp"
#include "blas/kernel/common/gemm_variants.hpp"

namespace {

struct GemmFacts {
  using RowPanels = Panels<Panel{8, 1}>;
  using ColumnPanels =
      Panels<Panel{30, 25}, Panel{30, 19, 24}, Panel{30, 13, 18}, Panel{30, 7, 12}, Panel{30, 1, 6}>;
  static constexpr idx mr = 8, nr = 30;
  static constexpr bool two_chains([[maybe_unused]] int h, [[maybe_unused]] int w) { return false; }
  static void choose_blocks(idx m, idx, idx, GemmDescriptor& desc) {
    desc.mb = round_up(min(m, 4096), mr);
    desc.nb = 120;
    desc.kb = 336;
  }
};
struct Product : BlockedProduct<GemmFacts>, OwnProduct<BlockedProduct<GemmFacts>>, NoDescriptor {};

}  // namespace
