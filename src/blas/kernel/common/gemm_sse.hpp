// What the product has in common in the sets without a descriptor.
#pragma once

#include "blas/kernel/common/gemm_region.hpp"
#include "blas/kernel/common/gemm_variants.hpp"

namespace {

// Eight sums in a tile hide their latency. Two columns need the fewest steps to spread B over the lanes.
template <bool RestFirst>
struct SseTiles {
  static constexpr idx mr = 8, nr = 2, mb = 192, nb = 4096;
  using Rows = Panels<Panel{8, 5}, Panel{4, 3}, Panel{2, 1}>;
  using Columns = Panels<Panel{2}, Panel{1}>;
  static constexpr bool two_chains(int, int) { return false; }
  static constexpr bool rest_first = RestFirst;
};

// A depth between one block and two is cut in halves.
constexpr idx sse_depth(idx k, idx full) { return k > full && k <= 2 * full ? round_down(k / 2, 4) : full; }

}  // namespace
