// Symmetric products and updates.
#pragma once

#include <stdint.h>

#include "blas/kernel/common/sum.hpp"

namespace {

struct Sym {
  static constexpr idx block = 256;  // order of the diagonal blocks of a symmetric product
  // Rank k: diagonal blocks as full squares, instead of ever smaller ones.
  static constexpr bool squares = true;
  // Rank k, diagonal elements, by pairs of products: those with a neighbour, and those alone.
  using RowPairs = Order<2, 1, 2>;
  using LonePairs = Order<2, 4, 8>;
  using LoneRest = Order<1, 1, 1>;
  static constexpr bool fused_fold = false;  // rank 2k: beta C + W rounds once in the diagonal blocks
};

}  // namespace
