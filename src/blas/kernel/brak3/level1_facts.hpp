// Promised: how the vector routines of brak3 differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

struct Level1Facts : OrdersByPairs {};

}  // namespace
