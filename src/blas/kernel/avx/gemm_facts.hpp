// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/direct.hpp"
#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/lent.hpp"
#include "blas/kernel/common/gemm/nocopy.hpp"

namespace {

// Products and sums apart leave little room for loads between them. This tile has six of its own for 24
// operations and reaches 99 % in the first cache; the one that is lent has six for 16 and reaches 93 %.
struct Tall {
  static constexpr idx mr = 12, nr = 4, kr = 1;
  using Rows = Panels<Panel{12}, Panel{8, 5}, Panel{4, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel, Panel) { return {}; }
};

struct GemmFacts {
  static constexpr idx mr = 8, nr = 4, kr = 1;
  using Rows = Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
  using Columns = Panels<Panel{4}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel p, Panel q) {
    return p.width <= 4 && q.width == 1 ? Chains{2, 4} : Chains{};
  }
  static constexpr bool strided = false;
  using Own = Tall;
  // Of a wide or large product all but an odd last column, where the last rows may have two chains.
  static idx own_columns(const GemmCall& g) {
    if (g.n <= 128 && g.m * g.k < 1 << 18) return 0;
    return g.m % 8 == 0 ? g.n : round_down(g.n, 2);
  }
  using Extended = FoursByEights;

  static constexpr idx min_m = 2, min_n = 2, min_k = 2;
  static constexpr int version_set =
      packing::PackBoth | packing::GivenAPackB | packing::GivenB | packing::PackAInStrips;
  static constexpr int ext_factor = 4;
  static constexpr Areas areas{.spare = 512};
  static idx depth(idx k) { return block_depth(k, 256); }
  static void propose(idx m, idx n, idx k, GemmDescriptor& desc) {
    desc.mb = round_up(min(max(m, mr), 5000), mr);
    set_if_zero(desc.nb, round_up(min(max(n, nr), k >= 32 ? 256 : 16), nr));
    set_if_zero(desc.kb, depth(k));
  }
  static int own_version(const idx&, const idx&, const GemmDescriptor&) { return packing::PackAInStrips; }

  static constexpr idx narrow = 9, tall = 70;
  static bool small(const GemmCall& g) { return multiplied_in_place<GemmFacts>(g); }
  static bool thin(const GemmCall& g) { return g.m < mr || g.n < nr || g.k < min_k; }
  static constexpr auto unblocked = &DirectProduct<OneChain<8>>::multiply;
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
