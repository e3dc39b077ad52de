// Packed operands, and their product tile by tile.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// Where the panel that starts at a line lies: those of Unit lines are `panel_size` doubles apart, and
// narrower ones follow each other.
template <idx Unit>
INLINE idx panel_at(idx line, idx panel_size, idx depth) {
  return line / Unit * panel_size + line % Unit * depth;
}

// C := sum + beta C, as if C had been scaled before. A beta of 0 does not let C be read.
template <class Write>
INLINE void add_to_scaled(double beta, Write write) {
  if (beta == 0) write([](auto, auto sum) { return sum + 0.0; });
  else write([=](auto old, auto sum) { return beta * old + sum; });
}

// The sets with vectors of two bring their kernel along (edge.hpp).
template <class Format>
constexpr bool own_kernel = requires { typename Format::Kernel; };

// A Format tells the register tile mr x nr, the unit kr of the depth, the panels Rows and Columns, and
// chains(P, Q), how the tile of two panels sums.
template <class Format>
struct PackedProduct {
  static constexpr idx mr = Format::mr, nr = Format::nr, kr = Format::kr;
  // Sums go on from what C holds, instead of being added to it at the end of each block.
  static constexpr bool chained = requires { Format::chained; };

  template <class P, idx Unit, class Scale>
  INLINE static void pack_padded(idx lines, idx depth, Lines a, double* packed, idx panel_size, Scale scale) {
    const idx padded = round_up(depth, kr);
    P::each(lines, [&]<Panel Q>(idx from, idx there) {
      double* const panel = packed + panel_at<Unit>(from, panel_size, padded);
      pack_panel<Q>(there, depth, a.from(from, 0), panel, scale);
      for (idx z = depth * Q.width; z < padded * Q.width; ++z) panel[z] = 0;
    });
  }
  static void pack_a(idx rows, idx depth, Lines a, double* packed, idx panel_size, double alpha) {
    pack_padded<typename Format::Rows, mr>(rows, depth, a, packed, panel_size,
                                           [=](auto v) { return alpha * v; });
  }
  static void pack_b(idx depth, idx columns, Lines b, double* packed, idx panel_size) {
    pack_padded<typename Format::Columns, nr>(columns, depth, b, packed, panel_size,
                                              [](auto v) { return v; });
  }

  // The sums of one tile in the order of its shape.
  template <Panel P, Panel Q, int H, int W, class Meanwhile = Nothing>
  INLINE static void sum(Tile<H, W>& t, idx k, const double* a, idx a_step, const double* b, idx b_step,
                         idx b_column, Meanwhile meanwhile = {}) {
    multiply_in_chains<Format::chains(P, Q)>(t, k, a, a_step, b, b_step, b_column, meanwhile);
  }

  // C := A B + beta C over a depth that is a multiple of kr; the leading dimensions of A and B are their
  // panel sizes. A panel of B stays in the first cache while all of A passes, and C is met down its columns.
  static void multiply(idx m, idx n, idx k, CMat a, CMat b, double beta, DMat c) {
    if constexpr (own_kernel<Format>)
      Format::Kernel::template multiply_packed<Format>(m, n, k, a, b, beta, c);
    else multiply_tiles(m, n, k, a, b, beta, c);
  }
  INLINE static void multiply_tiles(idx m, idx n, idx k, CMat a, CMat b, double beta, DMat c) {
    Format::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
      const double* const pb = b.p + panel_at<nr>(j, b.ld, k);
      Format::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
        const DMat tile = c.from(i + 1, j + 1);
        // Chains wait for C, so they have the next tile fetched instead of this one.
        prefetch<P.used, Q.used>(chained ? tile.from(P.used + 1, 1) : tile, columns);
        Tile<P.used, Q.used> t{};
        if constexpr (chained) t = read<P.used, Q.used>(tile);
        // The next panel of B comes from the third cache a line at a time while this one is at work: its
        // first lines during the first tile, and so on.
        const double* next = pb + b.ld + min(i / P.width * 2 * k, (Q.width - 2) * k);
        sum<P, Q>(t, k, a.p + panel_at<mr>(i, a.ld, k), P.width, pb, Q.width, 1,
                  [=](idx l) { __builtin_prefetch(next + 2 * l, 0, 2); });
        if constexpr (chained) write(t, rows, columns, tile, [](auto, auto sum) { return sum; });
        else add_to_scaled(beta, [&](auto put) { write(t, rows, columns, tile, put); });
      });
    });
  }
};

}  // namespace
