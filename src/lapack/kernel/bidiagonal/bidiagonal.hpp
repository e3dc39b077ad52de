// Singular values and vectors of bidiagonal matrices with diagonal d and e beside it, to high relative
// accuracy.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// B = Q S P' by QR iteration: d := S, descending, VT := P' VT, U := U Q, C := Q' C. `work` has 4n elements.
// A positive result counts the e that did not converge.
Info dbdsqr(char uplo, idx n, idx ncvt, idx nru, idx ncc, DArray d, DArray e, DMat vt, DMat u, DMat c,
            DArray work);
// The same, ascending, and with sqre = 1 for an upper B with a column more or a lower one with a row more.
Info dlasdq(char uplo, idx sqre, idx n, idx ncvt, idx nru, idx ncc, DArray d, DArray e, DMat vt, DMat u,
            DMat c, DArray work);
// The values alone, descending, by dqds. 2: it took too long, and d and e hold what is left to do.
Info dlasq1(idx n, DArray d, DArray e, DArray work);

// One QR sweep, with a shift and without: 1 and 3 run down through n + 1 rows, 2 and 4 up through n. The
// first rotation of each step goes to columns 1 and 2 of CS, the second one `stride` pairs of columns
// further.
void dlaq1(idx n, DArray d, DArray e, double shift, DMat cs, idx stride);
void dlaq2(idx n, DArray d, DArray e, double shift, DMat cs, idx stride);
void dlaq3(idx n, DArray d, DArray e, DMat cs, idx stride);
void dlaq4(idx n, DArray d, DArray e, DMat cs, idx stride);

// Moves e to the other side of the diagonal by a forward sweep of n - 1 rotations, which go to c and s. With
// sqre = 1 one more takes e(n) away.
void change_sides(idx n, idx sqre, DArray d, DArray e, DArray c, DArray s);

// The singular values of [f g; 0 h].
void dlas2(double f, double g, double h, double& ssmin, double& ssmax);
// The same with signs, and the rotations of
//   [csl snl; -snl csl] [f g; 0 h] [csr -snr; snr csr] = diag(ssmax, ssmin).
void dlasv2(double f, double g, double h, double& ssmin, double& ssmax, double& snr, double& csr, double& snl,
            double& csl);

}  // namespace lapack
