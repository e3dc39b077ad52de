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
  static constexpr bool masked = true;  // order 4: the last terms fill a vector too
  // The largest orders that stay in 1, 2, 3, 4 and 5 diagonal blocks; what is larger gets 6. For each
  // level, triangle (upper, lower) and op(A) (A, its transpose).
  static constexpr idx any = PTRDIFF_MAX;
  static constexpr idx largest[2][2][2][5] = {
      {{{0, 0, 0, 0, any}, {0, 0, 0, 0, any}}, {{0, 0, 0, 0, any}, {0, 0, 0, 0, any}}},
      {{{0, 0, any}, {0, 0, any}}, {{0, 0, any}, {0, 0, any}}}};
  // Rank 2k: beta C + W rounds once in the diagonal blocks.
  static constexpr bool fused_fold = false;
};

}  // namespace
