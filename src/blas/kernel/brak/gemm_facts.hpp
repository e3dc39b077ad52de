// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/lent.hpp"

namespace {

struct GemmFacts {
  static constexpr idx mr = 4, nr = 4, kr = 4;
  using Rows = Panels<Panel{4}, Panel{4, 3}, Panel{4, 2, 2}, Panel{4, 1, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  // The last one to three rows have their steps in the lanes.
  static constexpr Chains chains(Panel p, Panel q) {
    if (p.least == 4) return {};
    if (q.used == 4) return {2, 2};
    return {p.used == 1 ? 8 : 2, 8};
  }
  static constexpr idx block_rows = 192;
  static constexpr bool strided = true;
  using Own = GemmFacts;
  struct Extended;

  static int kind() { return serv::cpuhasulx() != 0; }
  static constexpr idx min_m = 2, min_n = 2, min_k = 2;
  static constexpr int version_set = 2 | 4 | 8 | 16 | 32 | 64 | 256, ext_factor = 2;
  static constexpr Areas areas{.spare = 4096};
  static idx depth(idx k) { return block_depth(k, 256, kr); }
  static void propose(idx, idx n, idx k, GemmDescriptor& desc) {
    set_if_zero(desc.mb, 512);
    set_if_zero(desc.nb, min(max(n, nr), 10000));
    set_if_zero(desc.kb, depth(k));
  }
  static int own_version(idx n, idx k, const GemmDescriptor& desc) {
    return 8 * min(desc.kb, k) * min(desc.nb, n) > 4 << 20 ? packing::PackBoth : packing::PackA;
  }

  static bool small(const blas::GemmCall& g) { return added_in_turn(g); }
  static bool thin(const blas::GemmCall& g) { return g.m < mr || g.n < nr || g.k < kr; }
  static constexpr auto unblocked = &::unblocked;
};
struct GemmFacts::Extended : GemmFacts {
  static constexpr bool sums = true;
};

// The kernel for processors with SSE4.1. Its last panel of B has an even width.
struct OvkFacts : GemmFacts {
  using Columns = Panels<Panel{4}, Panel{4, 3, 3}, Panel{2}, Panel{2, 1, 1}>;
  using Extended = OvkFacts;

  static constexpr idx min_m = 4, min_n = 4, min_k = 4;
  static constexpr int version_set = 2 | 4 | 8 | 16 | 32 | 64, ext_factor = 1;
  static void propose(idx, idx n, idx k, GemmDescriptor& desc) {
    set_if_zero(desc.mb, cache_at_most(2, 3 << 20) ? 448 : 1000);
    set_if_zero(desc.nb, round_up(min(max(n, nr), 10000), nr));
    set_if_zero(desc.kb, depth(k));
  }
};

using Lent = LentProduct<GemmFacts, OvkFacts>;
struct Product : Lent, OwnProduct<Lent> {};

}  // namespace
