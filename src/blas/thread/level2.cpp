#include "blas/blas.hpp"

namespace blas {
void dgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  xdgemv(trans, m, n, alpha, a, x, beta, y);
}
void dsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  xdsymv(uplo, n, alpha, a, x, beta, y);
}
void dsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a) { xdsyr(uplo, n, alpha, x, a); }
void dsyr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a) { xdsyr2(uplo, n, alpha, x, y, a); }
void dtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) { xdtrmv(uplo, trans, diag, n, a, x); }
void dtrsv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) { xdtrsv(uplo, trans, diag, n, a, x); }
}  // namespace blas
