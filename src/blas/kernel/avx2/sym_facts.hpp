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
  static constexpr idx largest[2][2][2][5] = {{{{100, 499, 600, 2000, any}, {0, 0, 0, 0, any}},
                                               {{100, 499, 800, 2048, 4999}, {99, 299, 600, 2000, 3999}}},
                                              {{{47, 100, 127, 168, 192}, {47, 71, 127, 192, 247}},
                                               {{55, 128, 128, 247, 247}, {49, 64, 127, 199, 247}}}};
  // Rank k, diagonal elements, by pairs of products: those with a neighbour, and those alone.
  using RowPairs = Order<4, 2, 8>;
  using LonePairs = Order<4, 2, 16>;
  using LoneRest = Order<4, 1, 4>;
  static constexpr bool fused_fold = true;  // rank 2k: beta C + W rounds once in the diagonal blocks
};

}  // namespace
