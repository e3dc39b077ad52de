// What the LAPACK kernels of a set do their own way, beyond the width of vectors and fused products.
#pragma once

#include <string_view>

#include "blas/kernel/common/lanes.hpp"

#define NAME_OF_SET(set) QUOTED_SET(set)
#define QUOTED_SET(set) #set

namespace {

// The small factorizations of def, tolv and avx512_orq round as their loops over the BLAS would. The other
// sets take shorter ways, which shows in the last bits and in what a failure leaves behind.
constexpr bool follows_the_blas = std::string_view(NAME_OF_SET(SET)) == "def" ||
                                  std::string_view(NAME_OF_SET(SET)) == "tolv" || Set::lanes == 8;

}  // namespace
