// Symmetric products and updates.
#pragma once

#include "base/views.hpp"

namespace {

struct Sym {
  static constexpr idx block = 256;  // order of the diagonal blocks of a symmetric product
  // Blocks of a symmetric product take all that is stored beside them in one product.
  static constexpr bool exchange = true;
  // Rank k: the diagonal blocks are computed as full squares.
  static constexpr bool squares = true;
  // Rank 2k: beta C + W rounds once in the diagonal blocks.
  static constexpr bool fused_fold = false;
};

}  // namespace
