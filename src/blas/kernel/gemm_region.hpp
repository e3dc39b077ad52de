// The part of a matrix product that whole register tiles cover.
#pragma once

#include "base/views.hpp"

namespace blas {

// C += alpha op(A) op(B). False, after one report and with C as it was, when there is no work memory.
using GemmRegion = bool(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c);

// Every set borrows these two for xdgemm_bdz. m is a multiple of 12, n of 4.
namespace fma3 {
extern GemmRegion* const gemm;
}
namespace fma4 {
extern GemmRegion* const gemm;
}

}  // namespace blas
