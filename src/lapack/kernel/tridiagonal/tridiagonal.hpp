// Tridiagonal systems.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A = L D L' for a positive definite A with the diagonal d and e beside it: d := D, e := what is below the
// unit diagonal of L. A positive result tells the first pivot that is not positive; a NaN passes.
Info dpttrf(idx n, DArray d, DArray e);

}  // namespace lapack
