// From a general matrix to an upper Hessenberg one.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := inv(D) P' A P D. P (job P or B) makes A triangular outside the rows and columns ilo to ihi; there
// `scale` tells what was interchanged. Within them it holds D (job S or B), the powers of 2 that make each
// row about as large as its column. A NaN ends the scaling with -3.
Info dgebal(char job, idx n, DMat a, idx& ilo, idx& ihi, DArray scale);
// Turns m eigenvectors of the balanced matrix, of side L or R, into those of A.
Info dgebak(char job, char side, idx n, idx ilo, idx ihi, CArray scale, idx m, DMat v);
// The work of dgebak and dggbak; `inverse` divides by the factors.
void undo_balancing(char job, idx n, idx ilo, idx ihi, CArray scale, bool inverse, idx m, DMat v);

// A := H = Q' A Q, with the reflectors of Q below the subdiagonal and in tau. No argument is checked.
Info dgehrd(idx n, idx ilo, idx ihi, DMat a, DArray tau, DArray work, idx lwork);
// The same column by column; work holds n numbers.
Info dgehd2(idx n, idx ilo, idx ihi, DMat a, DArray tau, DArray work);
// Clears the first nb columns of A, which has n rows, below the k-th subdiagonal by Q = I - V T V', and makes
// Y := A V T. dlahrd also transforms the first k rows of those columns.
void dlahr2(idx n, idx k, idx nb, DMat a, DArray tau, DMat t, DMat y);
void dlahrd(idx n, idx k, idx nb, DMat a, DArray tau, DMat t, DMat y);

}  // namespace lapack
