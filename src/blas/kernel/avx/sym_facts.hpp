// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

struct Sym : sym::ByLevels {
  static constexpr bool bare_sums = true, beta_first = false, lower_by_rows = true, lower_of_columns = true;
  using Diagonal = sym::DiagonalSums<Order<4, 2, 8>, Order<4, 2, 16>, Order<4, 1, 4>>;
  static constexpr sym::Level levels[]{{.upper = {100, 499, 600, 2000, sym::any},
                                        .upper_transposed = {99, 399, 899, 2048, sym::any},
                                        .lower = {100, 499, 800, 2048, 4999},
                                        .lower_transposed = {99, 299, 600, 2000, 3999}},
                                       {.upper = {47, 100, 127, 168, 200},
                                        .upper_transposed = {47, 71, 127, 199, 247},
                                        .lower = {55, 128, 128, 247, 247},
                                        .lower_transposed = {49, 64, 127, 199, 247}}};
};

}  // namespace
