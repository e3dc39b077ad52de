// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

struct Sym : sym::ByLevels {
  static constexpr bool bare_sums = true;
  using Diagonal = sym::SseSums;
  static constexpr sym::Level levels[]{sym::always_five, sym::always_three};
};

}  // namespace
