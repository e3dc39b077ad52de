// dgemm_pst of the sets with wide vectors: thin products, and any product when there is no memory. Its sums
// do not end with a block, so blocks that fit on the stack give the same bits as any others. With A as it
// stands, each element is one chain that goes on from beta C, and alpha enters with B. With A transposed it
// is beta C + alpha times a dot product.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/unblocked.hpp"

namespace {

// A' B for fewer than eight rows: eight columns share a pass over the depth.
INLINE void put_eight_columns(const GemmCall& g) {
  Run<const double> column[8];
  for (int q = 0; q < 8; ++q) column[q] = {&g.b(1, q + 1)};
  for (idx i = 0; i < g.m; ++i) {
    const Run<const double> row{&g.a(1, i + 1)};
    double sum[8]{};
    if (i < round_down(g.m, 2)) sum_columns<SharedDot>(g.k, column, row, sum, 0);
    else sum_columns<SecondDot>(g.k, column, row, sum, 0);
    for (int q = 0; q < 8; ++q) put_dot(g, i, q, sum[q]);
  }
}

// A' B' for fewer than eight rows, each element as in sum_in_groups<2, 2>: sixteen columns lie in the lanes.
INLINE void put_sixteen_columns(const GemmCall& g) {
  using Sums = Tile<16, 1>;
  constexpr idx piece = 64;
  alignas(64) double b[piece * 16];
  const auto add = [](Sums& to, const Sums& t) INLINED {
    for (int r = 0; r < Sums::vectors; ++r) to.sum[0][r] += t.sum[0][r];
  };
  Sums parts[8][2]{};
  for (idx from = 0; from <= g.k; from += piece) {
    const idx steps = min(g.k - from, piece);
    pack_lines<16>(steps, columns_of_b(g).from(0, from), b, 16, [](auto v) { return v; });
    for (idx i = 0; i < g.m; ++i) {
      const double* const row = &g.a(from + 1, i + 1);
      const auto add_group = [&](Sums& to, idx l) INLINED {
        Sums group{};
        multiply(group, 4, b + 16 * l, 16, row + l, 1, 1);
        add(to, group);
      };
      Sums even = parts[i][0], odd = parts[i][1];
      idx l = 0;
      for (; l + 8 <= steps; l += 8) {
        if (i < 2)  // the next sixteen columns
          for (int q = 0; q < 8; ++q) __builtin_prefetch(&g.b(24 + 8 * i, from + l + q + 1), 0, 2);
        add_group(even, l), add_group(odd, l + 4);
      }
      parts[i][0] = even, parts[i][1] = odd;
      if (steps == piece) continue;
      // The last piece, which may be empty.
      add(even, odd);
      if (l + 4 <= steps) add_group(even, l), l += 4;
      multiply(even, steps - l, b + 16 * l, 16, row + l, 1, 1);
      for (int q = 0; q < 16; ++q) put_dot(g, i, q, even.sum[0][q / Sums::lanes][q % Sums::lanes]);
    }
  }
}

// The dot products of dots.hpp, which is made for many rows.
INLINE void unfused_dots(const GemmCall& g) {
  idx j = 0;
  for (; g.m < 8 && g.tb == NoTrans && j + 8 <= g.n; j += 8) put_eight_columns(g.columns(j, 8));
  for (; g.m < 8 && g.tb != NoTrans && j + 16 <= g.n; j += 16) put_sixteen_columns(g.columns(j, 16));
  unblocked(g.columns(j, g.n - j));
}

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

  static void on_stack(const BlockedCall& g) {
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
  static void by_chains(const GemmCall& g) {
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
    else if (g.ta == NoTrans) on_stack(blocked_call(g, 1, g.alpha, {g.beta, 1, true}));
    else if constexpr (!Set::fused) unfused_dots(g);
    else if (g.beta == 1 && g.k >= 1 && g.k <= one_block) on_stack(blocked_call(g, 1, 1, {1, g.alpha}));
    else by_chains(g);
  }
};

}  // namespace
