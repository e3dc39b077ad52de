// Promised: the matrix product.
#pragma once

#include "blas/kernel/brak3/gemm_four.hpp"
#include "blas/kernel/common/gemm/edge.hpp"
#include "blas/kernel/common/gemm/lent.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 2, nr = 8, kr = 4;
  using Rows = Panels<Panel{2, 1}>;
  using Columns = Panels<Panel{8}, Panel{4}, Panel{4, 3, 3}, Panel{2}, Panel{2, 1, 1}>;
  using Kernel = EdgedKernel<mr>;
  static constexpr bool strided = true;
  using Extended = GemmFacts;

  static int kind() { return serv::get_microarchitecture() == 66; }
  static constexpr idx min_m = 4, min_n = 4, min_k = 4;
  static constexpr int version_set = packing::PackBoth | packing::PackA | packing::GivenAPackB |
                                     packing::GivenA | packing::GivenB | packing::GivenBoth;
  static constexpr int ext_factor = 1;
  static constexpr Areas areas{.spare = 512};
  static idx depth(idx k) { return block_depth(k, 256, kr); }
  static void propose(idx, idx n, idx k, GemmDescriptor& desc) {
    set_if_zero(desc.mb, cache_at_most(3, 4 << 20) ? 384 : 640);
    set_if_zero(desc.nb, round_up(min(max(n, nr), 5000), nr));
    set_if_zero(desc.kb, depth(k));
  }
  static int own_version(const idx&, const idx&, const GemmDescriptor&) { return packing::PackBoth; }
  static bool multiply_own(const GemmCall& g, idx depth, int version) {
    return version == packing::PackA ? Kernel::multiply_own<Depth::Exact>(g, depth)
                                     : Kernel::multiply_own<Depth::Padded>(g, depth);
  }

  INLINE static bool small(const GemmCall& g) {
    return added_in_turn(g) || (thin(g) ? multiplied_four(g) : tiled_at_once(g, mr, 1));
  }
  static bool thin(const blas::GemmCall& g) { return g.m < min_m || g.n < nr || g.k < kr; }
  static constexpr auto unblocked = &::unblocked;
};

using Lent = LentProduct<GemmFacts, GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
