// Promised: what the LAPACK kernels of a set do their own way, beyond vector width and fused products.
#pragma once

#include "blas/kernel/common/lanes.hpp"
#include "serv/sets.hpp"

#define SET_NAME(set) set,

namespace {

enum class Name { PROCESSOR_SETS(SET_NAME) };

// The small factorizations of def, tolv and avx512_orq round as their loops over the BLAS would. The other
// sets take shorter ways, which shows in the last bits and in what a failure leaves behind.
constexpr bool follows_the_blas = Name::SET == Name::def || Name::SET == Name::tolv || Set::lanes == 8;

// The symmetric products and updates take their columns in groups (symmetric.cpp).
constexpr bool groups_columns = Name::SET != Name::def && Set::lanes != 8;

}  // namespace
