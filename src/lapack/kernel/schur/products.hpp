// Matrix products of any size.
#pragma once

#include "lapack/base/worker.hpp"

namespace lapack::schur {

// C := C + alpha op(A) op(B)
inline void add_product(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c) {
  Worker{}.gemm(ta, tb, m, n, k, alpha, a, b, 1, c);
}

}  // namespace lapack::schur
