// Matrix products of any size, and how many threads some work is worth.
#pragma once

#include "blas/blas.hpp"
#include "serv/services.hpp"

namespace lapack::schur {

inline constexpr double worth_a_team = 4e6;  // multiplications

inline idx threads_for(double multiplications) {
  if (multiplications < worth_a_team) return 1;
  return idx(min(double(serv::get_max_threads()), 4 * multiplications / worth_a_team));
}

// C := C + alpha op(A) op(B)
inline void add_product(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c) {
  if (double(m) * double(n) * double(k) < worth_a_team) blas::xdgemm(ta, tb, m, n, k, alpha, a, b, 1, c);
  else blas::dgemm(ta, tb, m, n, k, alpha, a, b, 1, c);
}

}  // namespace lapack::schur
