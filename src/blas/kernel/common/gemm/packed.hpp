// Packed operands, and their product tile by tile.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// A packed operand: the panel that starts at a line lies line * depth doubles on. The product takes its steps
// of the depth from `first` on.
struct Packed {
  const double* p;
  idx depth, first = 0;

  template <Panel P>
  INLINE const double* at(idx line) const {
    return p + line * depth + first * P.width;
  }
  INLINE Packed from(idx line, idx step) const { return {p + line * depth, depth, first + step}; }
};

// The facts of a kernel set: its tile mr x nr, the panels Rows and Columns, and
// chains(P, Q), how the tile of two panels sums.
template <class Facts>
struct PackedProduct {
  // Sums go on from what C holds, instead of being added to it at the end of each block.
  static constexpr bool chained = requires { Facts::chained; };

  static void pack_a(idx rows, idx depth, Lines a, double* packed, idx packed_depth, double alpha) {
    pack<typename Facts::Rows>(rows, depth, a, packed, packed_depth, [=](auto v) { return alpha * v; });
  }
  static void pack_b(idx depth, idx columns, Lines b, double* packed, idx packed_depth) {
    pack<typename Facts::Columns>(columns, depth, b, packed, packed_depth, [](auto v) { return v; });
  }

  // The sums of one tile in the order of its shape.
  template <Panel P, Panel Q, int H, int W, class Meanwhile = Nothing>
  INLINE static void sum(Tile<H, W>& t, idx k, const double* a, idx a_step, const double* b, idx b_step,
                         idx b_column, Meanwhile meanwhile = {}) {
    multiply_in_chains<Facts::chains(P, Q)>(t, k, a, a_step, b, b_step, b_column, meanwhile);
  }
  template <int H, int W>
  INLINE static void put(const Tile<H, W>& t, idx rows, idx columns, bool overwrite, DMat c) {
    if (overwrite) write(t, rows, columns, c, [](auto, auto sum) { return sum; });
    else write(t, rows, columns, c, [](auto old, auto sum) { return old + sum; });
  }

  // C += A B, or C := A B. A panel of B stays in the first cache while all of A passes, and C is met down its
  // columns.
  static void multiply(idx m, idx n, idx k, Packed a, Packed b, bool overwrite, DMat c) {
    Facts::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
      Facts::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
        const DMat tile = c.from(i + 1, j + 1);
        // Chains wait for C, so they have the next tile fetched instead of this one.
        prefetch<P.used, Q.used>(chained ? tile.from(P.used + 1, 1) : tile, columns);
        Tile<P.used, Q.used> t{};
        if constexpr (chained) t = read<P.used, Q.used>(tile);
        // The next panel of B comes from the third cache a line at a time while this one is at work: its
        // first lines during the first tile, and so on.
        const double* next = b.at<Q>(j) + Q.width * k + min(i / P.width * 2 * k, (Q.width - 2) * k);
        sum<P, Q>(t, k, a.at<P>(i), P.width, b.at<Q>(j), Q.width, 1,
                  [=](idx l) { __builtin_prefetch(next + 2 * l, 0, 2); });
        put(t, rows, columns, overwrite || chained, tile);
      });
    });
  }
};

}  // namespace
