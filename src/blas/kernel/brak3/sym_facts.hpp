// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

struct Sym : sym::ByLevels {
  using Diagonal = sym::SseSums;
  static constexpr sym::Level levels[]{{.upper = {100, 399, 600, 2000, sym::any},
                                        .upper_transposed = {99, 399, 899, 2048, sym::any},
                                        .lower = {96, 499, 800, 2048, 4999},
                                        .lower_transposed = {64, 299, 600, 2000, 3999}},
                                       {.upper = {47, 100, 127, 168, 200},
                                        .upper_transposed = {47, 71, 127, 199, 247},
                                        .lower = {55, 128, 128, 247, 247},
                                        .lower_transposed = {49, 64, 127, 199, 247}}};
};

}  // namespace
