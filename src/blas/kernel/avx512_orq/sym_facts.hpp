// Symmetric products and updates.
#pragma once

#include <stdint.h>

#include "blas/kernel/common/sum.hpp"

namespace {

struct Sym {
  static constexpr idx block = 256;  // order of the diagonal blocks of a symmetric product
  // Rank k: diagonal blocks as full squares, instead of ever smaller ones.
  static constexpr bool squares = false;
  // The largest orders that stay in 1, 2, 3, 4 and 5 diagonal blocks; what is larger gets 6. For each
  // level, triangle (upper, lower) and op(A) (A, its transpose).
  static constexpr idx any = PTRDIFF_MAX;
  static constexpr idx largest[2][2][2][5] = {
      {{{0, 0, 0, 0, any}, {0, 0, 0, 0, any}}, {{0, 0, 0, 0, any}, {0, 0, 0, 0, any}}},
      {{{0, 0, any}, {0, 0, any}}, {{0, 0, any}, {0, 0, any}}}};
  // Rank k, diagonal elements, by pairs of products: those with a neighbour, and those alone.
  using RowPairs = Order<8, 1, 8>;
  using LonePairs = Order<8, 1, 8>;
  using LoneRest = Order<4, 1, 4>;
  static constexpr bool fused_fold = false;  // rank 2k: beta C + W rounds once in the diagonal blocks
};

}  // namespace
