// Promised: symmetric products and updates.
#pragma once

#include "blas/kernel/common/level3/sym_kinds.hpp"

namespace {

struct Sym : sym::BySquares {
  static constexpr idx block = 128;
};

}  // namespace
