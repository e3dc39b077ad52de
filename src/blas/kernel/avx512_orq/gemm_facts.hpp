// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/direct.hpp"
#include "blas/kernel/common/gemm/lent.hpp"
#include "blas/kernel/common/gemm/small.hpp"

namespace {

// Every element is one chain, whatever its tile. This one loads 11 values for 24 products, the one that is
// lent 31 for 30.
struct Tall {
  static constexpr idx mr = 24, nr = 8, kr = 1;
  using Rows = Panels<Panel{24}, Panel{24, 17}, Panel{16, 9}, Panel{8, 1}>;
  using Columns = Panels<Panel{8}, Panel{8, 7}, Panel{8, 5, 6}, Panel{4, 3}, Panel{2}, Panel{1}>;
  // The default Chains for each pair of panels keeps an element's order of adding independent of
  // the tile it falls in.
  static constexpr Chains chains(Panel, Panel) { return {}; }
};

// Joins two tiles: the lent one of 8 by 30 with a depth unit of 8, and Tall with 24 by 8, which
// also does the unblocked product. own_columns returns n, so no column is held back from Tall.
struct GemmFacts {
  static constexpr idx mr = 8, nr = 30, kr = 8;
  using Rows = Panels<Panel{8, 1}>;
  using Columns = Panels<Panel{30, 1}>;
  static constexpr Chains chains(Panel, Panel) { return {}; }
  static constexpr bool strided = false, always_scales = true;
  using Own = Tall;
  static idx own_columns(const GemmCall& g) { return g.n; }
  using Extended = GemmFacts;

  static constexpr idx min_m = 8, min_n = 30, min_k = 8;
  static constexpr int version_set = packing::PackBoth | packing::GivenAPackB | packing::GivenB;
  static constexpr int ext_factor = 4;
  static constexpr Areas areas{.spare = 512};
  static idx depth(idx) { return 336; }
  static void propose(idx, idx, idx k, GemmDescriptor& desc) {
    // Overwrites whatever the descriptor held, zero or not. The blocks are whole tiles: 512 panels
    // of 8 rows, 4 of 30 columns and 42 depth units of 8.
    desc.mb = 4096, desc.nb = 120, desc.kb = depth(k);
  }
  static int own_version(const idx&, const idx&, const GemmDescriptor&) { return packing::PackBoth; }

  static bool small(const GemmCall& g) { return multiplied_small(g); }
  // One short size is enough: 8 by 30 with depth 8 is not thin, but 29 columns or depth 7 make it
  // so.
  static bool thin(const GemmCall& g) { return g.m < mr || g.n < nr || g.k < kr; }
  static constexpr auto unblocked = &DirectProduct<Tall>::multiply;
};

using Lent = LentProduct<GemmFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
