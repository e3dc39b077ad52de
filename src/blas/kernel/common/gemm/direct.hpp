// dgemm_pst of the sets with wide vectors: thin products, and any product when there is no memory. Its sums
// do not end with a block, so blocks that fit on the stack give the same bits as any others. With A as it
// stands, each element is one chain that goes on from beta C, and alpha enters with B. With A transposed it
// is beta C + alpha times a dot product.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/few_by_few.hpp"
#include "blas/kernel/common/gemm/unblocked.hpp"

namespace {

// A format for vectors of four that has no tile with two chains.
template <int Mr>
struct OneChain {
  static constexpr idx mr = Mr, nr = 4, kr = 1;
  using Rows = Panels<Panel{Mr}, Panel{8, 5}, Panel{4, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel, Panel) { return {}; }
};

// The Format is one in which every tile has one chain.
template <class Format>
struct DirectProduct {
  using Blocked = BlockedProduct<Format>;
  static constexpr idx mr = Format::mr, nr = Format::nr;
  static constexpr idx one_block = 32;  // a depth up to this is never cut

  [[gnu::noinline]] static void on_stack(const BlockedCall& g) {
    if (FewByFew::suits(g)) return FewByFew::multiply(g);
    constexpr idx room = 6144;
    alignas(64) double work[room];
    Blocks block = Blocked::blocks_for(g, g.k);
    if ((block.m + block.n) * block.k > room) {
      // Each operand has at most half of the room, and the depth takes what they leave.
      const idx lines = room / 2 / min(g.k, one_block);
      if (g.m <= mr) block.n = min(block.n, Blocked::b_strip(g));
      block.m = min(block.m, round_down(lines, mr));
      block.n = min(block.n, round_down(lines, nr));
      block.k = min(g.k, round_down(room / (block.m + block.n), g.k > one_block ? 8 : 1));
    }
    Blocked::multiply_blocks(g, block, work);
  }

  // Fused dot products are single chains. They gather in an array, a part of C at a time. The operand with
  // fewer lines goes into the lanes, for the other one can stay where it is.
  [[gnu::noinline]] static void by_chains(const GemmCall& g) {
    constexpr idx most = 2304;
    alignas(64) double sums[most];
    const bool turned = g.n < g.m;
    const Lines x = turned ? columns_of_b(g) : rows_of_a(g), y = turned ? rows_of_a(g) : columns_of_b(g);
    const idx few = min(g.m, g.n), many = max(g.m, g.n);
    const idx height = min<idx>(round_up(few, 8), 48), width = round_down(most / height, 8);
    for (idx j = 0; j < many; j += width)
      for (idx i = 0; i < few; i += height) {
        const idx m = min(few - i, height), n = min(many - j, width);
        if (g.k < 1) dgemm_mscale(m, n, 0, {sums, height});
        else on_stack({m, n, g.k, {{x.from(i, 0)}}, {{y.from(j, 0)}}, {0, 1, true}, {sums, height}});
        if (turned)
          for (idx p = 0; p < m; ++p)
            for (idx q = 0; q < n; ++q) put_dot(g, j + q, i + p, sums[p + q * height]);
        else
          for (idx q = 0; q < n; ++q)
            for (idx p = 0; p < m; ++p) put_dot(g, i + p, j + q, sums[p + q * height]);
      }
  }

  static void multiply(const GemmCall& g) {
    if (g.m < 1 || g.n < 1) return;
    if (g.ta == NoTrans && g.k < 1) apply_beta(g);
    else if (g.ta == NoTrans) is_streamed(g, g.k) ? stream(as_chains(g), g.k) : on_stack(as_chains(g));
    else if constexpr (!Set::fused) unblocked(g);
    else if (goes_as_dots(g) && is_streamed(g, g.k)) stream(as_dots(g), g.k);
    else if (goes_as_dots(g) && g.k >= 1 && g.k <= one_block) on_stack(as_dots(g));
    else by_chains(g);
  }
};

}  // namespace
