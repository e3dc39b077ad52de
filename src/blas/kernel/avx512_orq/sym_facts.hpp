// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

// Describes symmetric products and updates by constants: a group of 384, masking on and two
// ready-made levels.
struct Sym : sym::ByLevels {
  static constexpr idx group = 384;
  static constexpr bool masked = true;
  using Diagonal = sym::DiagonalTiles;
  static constexpr sym::Level levels[]{sym::always_five, sym::always_three};
};

}  // namespace
