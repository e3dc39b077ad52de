// Promised: how level 2 of def adds where it differs from most sets.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"

namespace {

struct Level2Facts : AlignedOrders {};

}  // namespace
