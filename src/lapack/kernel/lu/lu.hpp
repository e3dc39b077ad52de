// The LU factorization of general matrices, and solutions and inverses from it.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := L and U with P A = L U: row i was interchanged with row ipiv(i). A positive result tells the first
// zero on the diagonal of U; the factors are complete all the same. No argument is checked.
[[nodiscard]] Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv);
// The same without reports to the progress handler.
Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv);
// For the drivers: the place where coprocessors may take a share.
[[nodiscard]] Info ao_dgetrf(idx m, idx n, DMat a, Array<idx> ipiv);

// The ways of dgetrf by themselves; true when the progress handler stopped them. It hears of `thread`, and of
// the columns as if `offset` more stood to their left. The first two have no team of their own; dgetrf_ib
// has one for each panel, and checks its arguments.
[[nodiscard]] bool xdgetrf(idx m, idx n, DMat a, Array<idx> ipiv, idx& info);
[[nodiscard]] bool dgetrf_local(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset);
[[nodiscard]] bool dgetrf_ib(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset);

// Interchanges the rows k1 to k2 of A, one after the other, with those that ipiv names; from k2 to k1 when
// incx is negative. incx is the way from one pivot to the next.
void dlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx = 1);
void xdlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx = 1);  // on the calling thread

// B := X with op(A) X = B, from the factors of A.
Info dgetrs(char trans, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b);
// A := inv(A), from its factors.
Info dgetri(idx n, DMat a, Array<const idx> ipiv, DArray work, idx lwork);
// Factors A and solves; B is left alone when U is singular.
Info dgesv(idx n, idx nrhs, DMat a, Array<idx> ipiv, DMat b);

// X := the solution of op(A) X = B with error bounds, improved by its residuals. fact: F takes the factors in
// af and ipiv, and equed, r and c say how A was scaled; N factors A; E scales it first where that is worth
// it. work holds 4 n numbers; the first becomes the largest entry of A divided by that of U.
// A positive result up to n tells the first zero on the diagonal of U, and X is left alone; n + 1 says that A
// is singular to working precision.
Info dgesvx(char fact, char trans, idx n, idx nrhs, DMat a, DMat af, Array<idx> ipiv, char& equed, DArray r,
            DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);

// Improves X with the factors in af and ipiv, and bounds its errors as condition/refinement.hpp tells.
Info dgerfs(char trans, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork);

}  // namespace lapack
