// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/edge.hpp"
#include "blas/kernel/common/gemm/lent.hpp"

namespace {

// Describes two variants of a 4 by 4 tile, GemmFacts and the derived OvkFacts, and hands both to
// LentProduct. propose fills in block sizes, own_version reads them to decide whether B is packed,
// and multiply_own turns that version into an exact or a padded depth. OvkFacts inherits the
// version rule but brings its own panels, least sizes and proposals.
struct GemmFacts {
  static constexpr idx mr = 4, nr = 4, kr = 4, widest = 10000;
  using Rows = Panels<Panel{4, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  using Kernel = EdgedKernel<mr>;
  static constexpr bool strided = true;
  struct Extended;

  static int kind() { return serv::cpuhasulx() != 0; }
  static constexpr idx min_m = 2, min_n = 2, min_k = 2;
  static constexpr int version_set = packing::PackBoth | packing::PackA | packing::GivenAPackB |
                                     packing::GivenA | packing::GivenB | packing::GivenBoth |
                                     packing::PackBInStrips;
  static constexpr int ext_factor = 2;
  static constexpr Areas areas{.spare = 4096};
  static idx depth(idx k) { return block_depth(k, 256, kr); }
  static void propose(idx, idx n, idx k, GemmDescriptor& desc) {
    set_if_zero(desc.mb, 512);
    // nb is not rounded to whole tiles here: n = 10 gives 10, where OvkFacts gives 12.
    set_if_zero(desc.nb, min(max(n, nr), widest));
    set_if_zero(desc.kb, depth(k));
  }
  // A block of B of up to 4 MiB is not packed.
  static int version_for(idx width, idx depth) {
    // The factor 8 is the size of a double. A block of 2048 columns at depth 256 is exactly 4 MiB
    // and stays unpacked; one more column packs it.
    return 8 * width * depth > 4 << 20 ? packing::PackBoth : packing::PackA;
  }
  static int own_version(idx n, idx k, const GemmDescriptor& desc) {
    // Needs nb and kb filled in first: a zero in either makes the product 0 and selects PackA
    // whatever the size.
    return version_for(min(desc.nb, n), min(desc.kb, k));
  }
  static bool multiply_own(const GemmCall& g, idx depth, int version) {
    // Version 0 means that none was chosen, so it is worked out from the sizes of the largest
    // block this call can have.
    if (version == 0) version = version_for(min(g.n, widest), min(g.k, depth));
    return version == packing::PackA ? Kernel::multiply_own<Depth::Exact>(g, depth)
                                     : Kernel::multiply_own<Depth::Padded>(g, depth);
  }

  INLINE static bool small(const GemmCall& g) {
    // added_in_turn is asked first, even for thin calls; tiled_at_once gets its turn only if that
    // declines and no size is below four.
    return added_in_turn(g) || (!thin(g) && tiled_at_once(g, mr, 1));
  }
  static bool thin(const blas::GemmCall& g) { return g.m < mr || g.n < nr || g.k < kr; }
  static constexpr auto unblocked = &::unblocked;
};
// Defined out here because a base class must be complete.
struct GemmFacts::Extended : GemmFacts {
  static constexpr bool sums = true;
};

// The kernel for processors with SSE4.1. Its last panel of B has an even width.
struct OvkFacts : GemmFacts {
  using Columns = Panels<Panel{4}, Panel{4, 3, 3}, Panel{2}, Panel{2, 1, 1}>;
  using Extended = OvkFacts;

  static constexpr idx min_m = 4, min_n = 4, min_k = 4;
  static constexpr int version_set = packing::PackBoth | packing::PackA | packing::GivenAPackB |
                                     packing::GivenA | packing::GivenB | packing::GivenBoth;
  static constexpr int ext_factor = 1;
  static void propose(idx, idx n, idx k, GemmDescriptor& desc) {
    // Both choices are whole tiles of four rows, 112 or 250 of them.
    set_if_zero(desc.mb, cache_at_most(2, 3 << 20) ? 448 : 1000);
    set_if_zero(desc.nb, round_up(min(max(n, nr), widest), nr));
    set_if_zero(desc.kb, depth(k));
  }
};

using Lent = LentProduct<GemmFacts, OvkFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
