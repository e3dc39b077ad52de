// Complete pivoting, for small systems that may be singular: P A Q = L U.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack_ps/small.hpp"

namespace lapack {

// Row i was interchanged with row ipiv(i), column i with column jpiv(i). Pivots next to nothing are replaced
// by the smallest sound number; a positive result tells the last one.
using ps::dgetc2;

// rhs := x with A x = scale * rhs, from the factors; scale is below 1 where x would overflow.
void dgesc2(idx n, CMat a, DArray rhs, Array<const idx> ipiv, Array<const idx> jpiv, double& scale);

}  // namespace lapack
