// The drivers for symmetric eigenproblems. The second and third letter tell the storage: sy full, sp packed,
// sb a band, st tridiagonal. The matrix is destroyed; w gets the eigenvalues in ascending order, and with
// jobz = V the columns of Z, or of A where there is no Z, get the eigenvectors. The last letter tells the
// method:
//
//   none   the QL iteration, whose result is returned
//   d      divide and conquer, likewise
//   x      bisection and inverse iteration for the m eigenvalues that `range` selects (mrrr/mrrr.hpp).
//          A positive result counts the vectors that failed, which ifail lists, or is that of dstebz
//   r      the same, but relatively robust representations where all vectors are wanted; only then is
//          isuppz set
#pragma once

#include "lapack/base/check.hpp"

#define SELECTED \
  const double &vl, const double &vu, const idx &il, const idx &iu, double abstol, idx &m, DArray w, DMat z
#define TWO_AREAS DArray work, idx lwork, Array<idx> iwork, idx liwork

namespace lapack {

// Large matrices are reduced in two stages, by dsyev and dsyevd only with the work area that they ask for.
Info dsyev(char jobz, char uplo, idx n, DMat a, DArray w, DArray work, idx lwork);
using FullDivideAndConquer = Info(char jobz, char uplo, idx n, DMat a, DArray w, TWO_AREAS);
FullDivideAndConquer dsyevd, errchk_dsyevd;  // only the last checks arguments
Info dsyevx(char jobz, char range, char uplo, idx n, DMat a, SELECTED, DArray work, idx lwork,
            Array<idx> iwork, Array<idx> ifail);
Info dsyevr(char jobz, char range, char uplo, idx n, DMat a, SELECTED, Array<idx> isuppz, TWO_AREAS);

Info dspev(char jobz, char uplo, idx n, DArray ap, DArray w, DMat z, DArray work);
Info dspevd(char jobz, char uplo, idx n, DArray ap, DArray w, DMat z, TWO_AREAS);
Info dspevx(char jobz, char range, char uplo, idx n, DArray ap, SELECTED, DArray work, Array<idx> iwork,
            Array<idx> ifail);

Info dsbev(char jobz, char uplo, idx n, idx kd, DMat ab, DArray w, DMat z, DArray work);
Info dsbevd(char jobz, char uplo, idx n, idx kd, DMat ab, DArray w, DMat z, TWO_AREAS);
Info dsbevx(char jobz, char range, char uplo, idx n, idx kd, DMat ab, DMat q, SELECTED, DArray work,
            Array<idx> iwork, Array<idx> ifail);

// The first two leave the eigenvalues in d.
Info dstev(char jobz, idx n, DArray d, DArray e, DMat z, DArray work);
Info dstevd(char jobz, idx n, DArray d, DArray e, DMat z, TWO_AREAS);
Info dstevx(char jobz, char range, idx n, DArray d, DArray e, SELECTED, DArray work, Array<idx> iwork,
            Array<idx> ifail);
Info dstevr(char jobz, char range, idx n, DArray d, DArray e, SELECTED, Array<idx> isuppz, TWO_AREAS);

// A x = lambda B x (itype 1, and the bands), A B x = lambda x (2) or B A x = lambda x (3) for a positive
// definite B, which gets its factor. Z' B Z = I, or Z' inv(B) Z for itype 3. A result n + i tells the pivot
// of B that failed.
Info dsygv(idx itype, char jobz, char uplo, idx n, DMat a, DMat b, DArray w, DArray work, idx lwork);
Info dsygvd(idx itype, char jobz, char uplo, idx n, DMat a, DMat b, DArray w, TWO_AREAS);
Info dsygvx(idx itype, char jobz, char range, char uplo, idx n, DMat a, DMat b, SELECTED, DArray work,
            idx lwork, Array<idx> iwork, Array<idx> ifail);

Info dspgv(idx itype, char jobz, char uplo, idx n, DArray ap, DArray bp, DArray w, DMat z, DArray work);
Info dspgvd(idx itype, char jobz, char uplo, idx n, DArray ap, DArray bp, DArray w, DMat z, TWO_AREAS);
Info dspgvx(idx itype, char jobz, char range, char uplo, idx n, DArray ap, DArray bp, SELECTED, DArray work,
            Array<idx> iwork, Array<idx> ifail);

Info dsbgv(char jobz, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DArray w, DMat z, DArray work);
Info dsbgvd(char jobz, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DArray w, DMat z, TWO_AREAS);
Info dsbgvx(char jobz, char range, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DMat q, SELECTED,
            DArray work, Array<idx> iwork, Array<idx> ifail);

}  // namespace lapack
