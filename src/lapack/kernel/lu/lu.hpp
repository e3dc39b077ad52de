// The LU factorization of general matrices, and solutions and inverses from it.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := L and U with P A = L U: row i was interchanged with row ipiv(i). A positive result tells the first
// zero on the diagonal of U; the factors are complete all the same.
Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv);
Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv);

// Interchanges the rows k1 to k2 of A, one after the other, with those that ipiv names; from k2 to k1 when
// incx is negative. incx is the way from one pivot to the next.
void dlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx = 1);

// B := X with op(A) X = B, from the factors of A.
Info dgetrs(char trans, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b);
// A := inv(A), from its factors.
Info dgetri(idx n, DMat a, Array<const idx> ipiv, DArray work, idx lwork);
// Factors A and solves; B is left alone when U is singular.
Info dgesv(idx n, idx nrhs, DMat a, Array<idx> ipiv, DMat b);

}  // namespace lapack
