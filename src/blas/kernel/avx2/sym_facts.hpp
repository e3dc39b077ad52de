// Symmetric products and updates.
#pragma once

#include <stdint.h>

#include "blas/kernel/common/level3/sym_diagonal.hpp"

namespace {

struct Sym {
  static constexpr idx block = 256;  // order of the diagonal blocks of a symmetric product
  // Blocks of a symmetric product take all that is stored beside them in one product.
  static constexpr bool exchange = false;
  // Rank k: the diagonal blocks are cut down to small ones of a kind of their own.
  static constexpr bool squares = false;
  using Diagonal = DiagonalTiles<64>;
  static constexpr bool masked = false;  // order 4: the last terms fill a vector too
  // The largest orders that stay in 1, 2, 3, 4 and 5 diagonal blocks; what is larger gets 6. For each
  // level, triangle (upper, lower) and op(A) (A, its transpose).
  static constexpr idx any = PTRDIFF_MAX;
  static constexpr idx largest[2][2][2][5] = {{{{100, 499, 600, 2000, any}, {0, 0, 0, 0, any}},
                                               {{100, 499, 800, 2048, 4999}, {99, 299, 600, 2000, 3999}}},
                                              {{{47, 100, 127, 168, 192}, {47, 71, 127, 192, 247}},
                                               {{55, 128, 128, 247, 247}, {49, 64, 127, 199, 247}}}};
  // Rank 2k: beta C + W rounds once in the diagonal blocks.
  static constexpr bool fused_fold = true;
};

}  // namespace
