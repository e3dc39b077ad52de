#include "blas/blas.hpp"

namespace blas {
void dgemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  xdgemm(ta, tb, m, n, k, alpha, a, b, beta, c);
}
void dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  xdsymm(side, uplo, m, n, alpha, a, b, beta, c);
}
void dsyrk(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  xdsyrk(uplo, trans, n, k, alpha, a, beta, c);
}
void dsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  xdsyr2k(uplo, trans, n, k, alpha, a, b, beta, c);
}
void dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  xdtrmm(side, uplo, trans, diag, m, n, alpha, a, b);
}
void dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  xdtrsm(side, uplo, trans, diag, m, n, alpha, a, b);
}
}  // namespace blas
