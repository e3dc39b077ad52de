// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/direct.hpp"
#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/lent.hpp"
#include "blas/kernel/common/gemm/nocopy.hpp"

namespace {

// Fixes the 12 by 4 tile of the matrix product, its block sizes and the tests that sort calls by
// shape. propose fills a descriptor from the sizes, while small and thin judge a single call. Own
// changes the panels for calls whose rows leave three over.
struct GemmFacts {
  static constexpr idx mr = 12, nr = 4, kr = 1;
  using Rows = Panels<Panel{12}, Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  using Columns = Panels<Panel{4}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel p, Panel q) {
    // A 4 by 4 tile gets Chains{2, 4} and a 4 by 2 one the default, yet 1 by 2 gets two again.
    const bool two = p.width <= 4 && !(q.width == 2 && p.width > 1);
    return two ? Chains{2, 4} : Chains{};
  }
  static constexpr bool strided = false;
  // Only declared here, because it derives from GemmFacts, which is incomplete until its closing
  // brace.
  struct Own;
  // Own has panels of four columns only, so the count is cut to whole fours: m = 7, n = 10 gives
  // 8, m = 8 gives 0.
  static idx own_columns(const GemmCall& g) { return g.m % 4 == 3 ? round_down(g.n, nr) : 0; }
  using Extended = FoursByEights;

  static constexpr idx min_m = 8, min_n = 4, min_k = 4;
  static constexpr int version_set =
      packing::PackBoth | packing::GivenAPackB | packing::GivenB | packing::PackAInStrips;
  static constexpr int ext_factor = 1;
  static constexpr Areas areas{
      .spare = 0, .a_align_log2 = 21, .a_offset = 1664, .b_offset = 768, .b_first = true};
  static idx depth(idx k) { return block_depth(k, 192); }
  static void propose(idx m, idx n, idx k, GemmDescriptor& desc) {
    // mb is replaced whatever it held, while nb and kb keep a value that is not zero. Rounding
    // comes after the cap, so m = 6000 gives 5004, not 5000.
    desc.mb = round_up(min(max(m, mr), 5000), mr);
    set_if_zero(desc.nb, round_up(min(max(n, nr), k >= 48 ? 192 : 24), nr));
    set_if_zero(desc.kb, depth(k));
  }
  static int own_version(const idx&, const idx&, const GemmDescriptor&) { return packing::PackAInStrips; }

  static constexpr idx narrow = 10, tall = 100;
  static bool small(const GemmCall& g) { return multiplied_in_place<GemmFacts>(g); }
  // Only one of the least sizes counts, in xdgemm_par too.
  static constexpr bool one_minimum = true;
  static bool thin(const GemmCall& g) {
    return g.ta != NoTrans && g.tb == NoTrans ? g.m < min_m : g.n < min_n;
  }
  static constexpr auto unblocked = &DirectProduct<OneChain<12>>::multiply;
};

// Beside four columns three rows sum like four, and one tile takes them in half the time of two.
struct GemmFacts::Own : GemmFacts {
  using Rows = Panels<Panel{12}, Panel{8}, Panel{4}, Panel{4, 3}>;
  using Columns = Panels<Panel{4}>;
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
