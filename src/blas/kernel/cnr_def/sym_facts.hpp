// Symmetric products and updates.
#pragma once

#include <stdint.h>

#include "base/views.hpp"

namespace {

struct Sym {
  static constexpr idx block = 256;  // order of the diagonal blocks of a symmetric product
  // Rank k: diagonal blocks as full squares, instead of ever smaller ones.
  static constexpr bool squares = true;
  static constexpr bool fused_fold = false;  // rank 2k: beta C + W rounds once in the diagonal blocks
};

}  // namespace
