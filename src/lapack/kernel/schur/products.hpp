// Matrix products of any size, and how many threads some work is worth.
#pragma once

#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "serv/services.hpp"

namespace lapack::schur {

inline idx threads_for(double multiplications) {
  return lapack::threads_for(multiplications, serv::get_max_threads());
}

// C := C + alpha op(A) op(B)
inline void add_product(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c) {
  (Worker{}.shares(m, n, k) ? blas::dgemm : blas::xdgemm.call)(ta, tb, m, n, k, alpha, a, b, 1, c);
}

}  // namespace lapack::schur
