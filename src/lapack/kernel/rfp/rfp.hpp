// Triangles in rectangular full packed storage (layout.hpp): n (n + 1) / 2 numbers whose blocks the matrix
// products can reach. transr says whether the rectangle is held as it is (N) or transposed (T).
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// Copies between full (tr), packed (tp) and rectangular full packed (tf) storage.
Info dtrttp(char uplo, idx n, CMat a, DArray ap);
Info dtpttr(char uplo, idx n, CArray ap, DMat a);
Info dtrttf(char transr, char uplo, idx n, CMat a, DArray arf);
Info dtfttr(char transr, char uplo, idx n, CArray arf, DMat a);
Info dtpttf(char transr, char uplo, idx n, CArray ap, DArray arf);
Info dtfttp(char transr, char uplo, idx n, CArray arf, DArray ap);

// What dpotrf, dpotrs, dpotri, dtrtri, dtrsm, dsyrk and dlansy do in full storage. dpftrf reports its
// progress for each of the two triangles by itself.
Info dpftrf(char transr, char uplo, idx n, DArray a);
Info dpftrs(char transr, char uplo, idx n, idx nrhs, CArray a, DMat b);
Info dpftri(char transr, char uplo, idx n, DArray a);
Info dtftri(char transr, char uplo, char diag, idx n, DArray a);
void dtfsm(char transr, char side, char uplo, char trans, char diag, idx m, idx n, double alpha, CArray a,
           DMat b);
void dsfrk(char transr, char uplo, char trans, idx n, idx k, double alpha, CMat a, double beta, DArray c);
double dlansf(char norm, char transr, char uplo, idx n, CArray a, DArray work);

}  // namespace lapack
