// Promised: how level 2 of cnr_def adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"

namespace {

struct Level2Facts : CommonOrders {};

}  // namespace
