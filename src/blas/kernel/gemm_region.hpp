// The part of a matrix product that whole register tiles cover.
#pragma once

#include "base/views.hpp"

namespace blas {

// The arguments of a product, together: handed on one by one they cost more than a small product.
struct GemmCall {
  Op ta, tb;
  idx m, n, k;
  double alpha;
  CMat a, b;
  double beta;
  DMat c;
};

// C += alpha op(A) op(B). False, after one report and with C as it was, when there is no work memory.
using GemmRegion = bool(const GemmCall& g);

// Every set borrows these two for xdgemm_bdz. m is a multiple of 12, n of 4.
namespace fma3 {
extern GemmRegion* const gemm;
}
namespace fma4 {
extern GemmRegion* const gemm;
}

}  // namespace blas
