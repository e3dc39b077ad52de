// Promised: triangular solves and products.
#pragma once

#include "blas/kernel/common/level3/tri_rules.hpp"

namespace {

using TriFacts = tri::PairRules;

}  // namespace
