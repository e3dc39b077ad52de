// Level 3 of the BLAS for steps that may be small: those are one call of their kernel. Cut into parts they
// would take up to three times as long, with helpers or without.
#pragma once

#include "blas/blas.hpp"

namespace lapack::sized {

// A product of order 64 takes some 10 microseconds.
inline bool worth_parts(idx m, idx n, idx k) { return double(m) * double(n) * double(k) >= 64. * 64 * 64; }

inline void dgemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  const bool with_vector = m == 1 || n == 1;  // which the driver makes of it
  (with_vector || worth_parts(m, n, k) ? blas::dgemm : blas::xdgemm.call)(ta, tb, m, n, k, alpha, a, b, beta,
                                                                          c);
}
inline void dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  const bool large = worth_parts(m, n, side == Left ? m : n);
  (large ? blas::dsymm : blas::xdsymm.call)(side, uplo, m, n, alpha, a, b, beta, c);
}
inline void dsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  (worth_parts(n, n, k) ? blas::dsyr2k : blas::xdsyr2k.call)(uplo, trans, n, k, alpha, a, b, beta, c);
}
inline void dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  const bool large = worth_parts(m, n, side == Left ? m : n);
  (large ? blas::dtrmm : blas::xdtrmm.call)(side, uplo, trans, diag, m, n, alpha, a, b);
}
inline void dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  const bool large = worth_parts(m, n, side == Left ? m : n);
  (large ? blas::dtrsm : blas::xdtrsm.call)(side, uplo, trans, diag, m, n, alpha, a, b);
}

}  // namespace lapack::sized
