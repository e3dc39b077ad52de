// Promised: how this set forms y += A (alpha x) and y += alpha A' x.
#pragma once

#include "blas/kernel/common/level2/gemv_pairs.hpp"

namespace {

constexpr auto gemv_n = gemv_by_columns;
constexpr auto gemv_t = gemv_by_pairs<false>;

}  // namespace
