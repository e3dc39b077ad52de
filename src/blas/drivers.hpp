// The threaded BLAS inside the library: each decides for itself whether a call is worth a team.
// Nothing here may leave a symbol behind: kernel objects include this.
#pragma once

#include "base/views.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace blas {

double ddot(idx n, CVec x, CVec y);
double dsdot(idx n, Vec<const float> x, Vec<const float> y);
void daxpy(idx n, double alpha, CVec x, DVec y);
void dcopy(idx n, CVec x, DVec y);
void dswap(idx n, DVec x, DVec y);
void shared_dscal(idx n, double alpha, DVec x);  // the public dscal; LAPACK's stays on the calling thread
double dnrm2_in_row(idx n, CVec x);              // the public ones: one thread runs them, but they interrupt
double dasum_in_row(idx n, CVec x);              // no row of calls that have helpers
void drot(idx n, DVec x, DVec y, double c, double s);

void dgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dger(idx m, idx n, double alpha, CVec x, CVec y, DMat a);
void dsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a);
void dsyr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a);
void dtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x);
void dtrsv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x);

void dgemm_call(const GemmCall& g);
INLINE void dgemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  dgemm_call({ta, tb, m, n, k, alpha, a, b, beta, c});
}
void dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c);
void dsyrk(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c);
void dsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c);
void dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b);
void dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b);

}  // namespace blas
