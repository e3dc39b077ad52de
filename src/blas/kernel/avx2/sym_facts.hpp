// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

// Describes symmetric products and updates by constants alone: the diagonal tiles, two flags and
// two levels of size bounds.
struct Sym : sym::ByLevels {
  static constexpr bool beta_first = false, lower_of_columns = true;
  using Diagonal = sym::DiagonalTiles;
  // Each level has four cases, by triangle and transposition. Bounds written as numbers never fall
  // from left to right, though neighbours may be equal, as 128 and 128.
  static constexpr sym::Level levels[]{{.upper = {100, 499, 600, 2000, sym::any},
                                        .upper_transposed = sym::five,
                                        .lower = {100, 499, 800, 2048, 4999},
                                        .lower_transposed = {99, 299, 600, 2000, 3999}},
                                       {.upper = {47, 100, 127, 168, 192},
                                        .upper_transposed = {47, 71, 127, 192, 247},
                                        .lower = {55, 128, 128, 247, 247},
                                        .lower_transposed = {49, 64, 127, 199, 247}}};
};

}  // namespace
