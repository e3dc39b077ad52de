// Tridiagonal systems. Each routine does what its namesake does for full matrices (dgt for dge, dpt for dpo).
// The twins have no team of their own.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack_ps/tridiagonal.hpp"

namespace lapack {

// --- General: the diagonal d, dl below it and du above it ---

// dl := the multipliers, and d, du and du2 := the three diagonals of U. ipiv(i) is i or i + 1.
Info dgttrf(idx n, DArray dl, DArray d, DArray du, DArray du2, Array<idx> ipiv);
Info dgttrs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv,
            DMat b);
Info xdgttrs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv,
             DMat b);
using ps::dgtts2;
// Keeps only U, with its third diagonal in dl.
Info dgtsv(idx n, idx nrhs, DArray dl, DArray d, DArray du, DMat b);
// work holds 2 n numbers.
Info dgtcon(char norm, idx n, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv, double anorm,
            double& rcond, DArray work, Array<idx> iwork);
// work holds 3 n numbers. The driver does not scale.
Info dgtrfs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray dlf, CArray df, CArray duf,
            CArray du2, Array<const idx> ipiv, CMat b, DMat x, DArray ferr, DArray berr, DArray work,
            Array<idx> iwork);
Info dgtsvx(char fact, char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, DArray dlf, DArray df,
            DArray duf, DArray du2, Array<idx> ipiv, CMat b, DMat x, double& rcond, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork);
// B := alpha op(A) X + beta B. An alpha other than 1 and -1 counts as 0, a beta other than 0 and -1 as 1.
void dlagtm(Op op, idx n, idx nrhs, double alpha, CArray dl, CArray d, CArray du, CMat x, double beta,
            DMat b);

// --- Positive definite: the diagonal d, and e on both sides of it ---

// A = L D L': d := D, e := what is below the unit diagonal of L. A positive result tells the first pivot that
// is not positive.
Info dpttrf(idx n, DArray d, DArray e);
Info dpttrs(idx n, idx nrhs, CArray d, CArray e, DMat b);
Info xdpttrs(idx n, idx nrhs, CArray d, CArray e, DMat b);
using ps::dptts2;
Info dptsv(idx n, idx nrhs, DArray d, DArray e, DMat b);
// The true value, not an estimate; work holds n numbers.
Info dptcon(idx n, CArray d, CArray e, double anorm, double& rcond, DArray work);
// work holds 2 n numbers. The driver does not scale.
Info dptrfs(idx n, idx nrhs, CArray d, CArray e, CArray df, CArray ef, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work);
Info dptsvx(char fact, idx n, idx nrhs, CArray d, CArray e, DArray df, DArray ef, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work);

}  // namespace lapack
