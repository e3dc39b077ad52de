// The matrix product.
#pragma once

#include "blas/kernel/common/gemm_blocked.hpp"
#include "blas/kernel/common/gemm_variants.hpp"

namespace {

struct GemmFacts {
  using RowPanels = Panels<Panel{12}, Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  using ColumnPanels = Panels<Panel{4}, Panel{2}, Panel{1}>;
  static constexpr idx mr = 12, nr = 4;
  static constexpr bool two_chains([[maybe_unused]] int h, [[maybe_unused]] int w) {
    return h <= 4 && !(h == 4 && w == 2) && !(h == 2 && w == 2);
  }
  static void choose_blocks(idx m, idx, idx, GemmDescriptor& desc) {
    desc.mb = round_up(min(m, 5000), mr);
    desc.nb = 192;
    desc.kb = 192;
  }
};
struct Product : BlockedProduct<GemmFacts>, OwnProduct<BlockedProduct<GemmFacts>>, NoDescriptor {};

}  // namespace
