// Pencils A - w B and their generalized Schur form (A, B) = Q (S, P) Z', in which S has the blocks of a real
// Schur form and P is upper triangular. An eigenvalue is (alphar + i alphai) / beta; beta = 0 makes it
// infinite. Jobs, selections, the columns of vectors and the results of iterations and swaps are as in
// schur/schur.hpp.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// --- drivers; n + 2 says that the vectors could not be had ---

// The eigenvalues and, for the jobs V, left and right vectors whose largest |re| + |im| is 1.
Info dggev(char jobvl, char jobvr, idx n, DMat a, DMat b, DArray alphar, DArray alphai, DArray beta, DMat vl,
           DMat vr, DArray work, idx lwork);
// The same with a choice of the balancing (dggbal) and with condition numbers (dtgsna). Scaling that would
// spoil eigenvalues is left out; its factors are then 1.
Info dggevx(char balanc, char jobvl, char jobvr, char sense, idx n, DMat a, DMat b, DArray alphar,
            DArray alphai, DArray beta, DMat vl, DMat vr, idx& ilo, idx& ihi, DArray lscale, DArray rscale,
            double& abnrm, double& bbnrm, DArray rconde, DArray rcondv, DArray work, idx lwork,
            Array<idx> iwork, Array<idx> bwork);
// (A, B) := (S, P) and, for the jobs V, Q and Z.
Info dgegs(char jobvsl, char jobvsr, idx n, DMat a, DMat b, DArray alphar, DArray alphai, DArray beta,
           DMat vsl, DMat vsr, DArray work, idx lwork);

// --- their steps. compq and compz: N, V to multiply into Q and Z, I to begin with the identity ---

// As dgebal, with rows and columns permuted and scaled apart, by powers of 10. Scaling takes 6 n numbers of
// work.
Info dggbal(char job, idx n, DMat a, DMat b, idx& ilo, idx& ihi, DArray lscale, DArray rscale, DArray work);
Info dggbak(char job, char side, idx n, idx ilo, idx ihi, CArray lscale, CArray rscale, idx m, DMat v);
// Makes A a Hessenberg matrix; B is triangular and stays so.
Info dgghrd(char compq, char compz, idx n, idx ilo, idx ihi, DMat a, DMat b, DMat q, DMat z);
// The QZ iteration. With job S it leaves the Schur form; under a pair, T is diagonal and not negative.
Info dhgeqz(char job, char compq, char compz, idx n, idx ilo, idx ihi, DMat h, DMat t, DArray alphar,
            DArray alphai, DArray beta, DMat q, DMat z, DArray work, idx lwork);
// As dtrevc, with 6 n numbers of work. A positive result is the row of a pair whose eigenvalues are real.
Info dtgevc(char side, char howmny, Array<const idx> select, idx n, CMat s, CMat p, DMat vl, DMat vr, idx mm,
            idx& m, DArray work);
// All vectors times the matrices in VL and VR, for the drivers, as find_vectors in schur/schur.hpp. An
// `exact` pencil was triangular from the beginning, and has no errors.
Info find_vectors(bool left, bool right, bool exact, idx n, CMat s, CMat p, DMat vl, DMat vr, DArray work);

// --- pencils of order 2 with a triangular B ---

// The eigenvalues are (wr1 + i wi) / scale1 and (wr2 - i wi) / scale2, and scale A - w B does not overflow.
void dlag2(CMat a, CMat b, double safmin, double& scale1, double& scale2, double& wr1, double& wr2,
           double& wi);
// The Schur form in its place, with its left and right rotation.
void dlagv2(DMat a, DMat b, DArray alphar, DArray alphai, DArray beta, double& csl, double& snl, double& csr,
            double& snr);

// --- reordering and conditions ---

// As dlaexc and dtrexc. dtgex2 answers -16 without a report when lwork is below max(n m, 2 m m), m = n1 + n2.
Info dtgex2(bool wantq, bool wantz, idx n, DMat a, DMat b, DMat q, DMat z, idx j1, idx n1, idx n2,
            DArray work, idx lwork);
Info dtgexc(bool wantq, bool wantz, idx n, DMat a, DMat b, DMat q, DMat z, idx& ifst, idx& ilst, DArray work,
            idx lwork);
// Moves the m selected eigenvalues to the top. ijob 1, 4, 5: pl and pr are the reciprocal norms of the
// projections on their subspaces. dif gets the two separations from the rest, in the Frobenius norm (2, 4) or
// the 1-norm (3, 5).
Info dtgsen(idx ijob, bool wantq, bool wantz, Array<const idx> select, idx n, DMat a, DMat b, DArray alphar,
            DArray alphai, DArray beta, DMat q, DMat z, idx& m, double& pl, double& pr, DArray dif,
            DArray work, idx lwork, Array<idx> iwork, idx liwork);
// As dtrsna; s is -1 where the pencil is singular.
Info dtgsna(char job, char howmny, Array<const idx> select, idx n, CMat a, CMat b, CMat vl, CMat vr, DArray s,
            DArray dif, idx mm, idx& m, DArray work, idx lwork, Array<idx> iwork);

// (C, F) := (R, L) with A R - L B = scale C and D R - L E = scale F for Schur forms (A, D) and (B, E); for
// trans T, with A' R + D' L = scale C and R B' + L E' = -scale F. A positive result says that they have close
// eigenvalues. With trans N, ijob 1 and 2 also estimate the separation dif as dlatdf does; 3 and 4 do only
// that.
Info dtgsyl(char trans, idx ijob, idx m, idx n, CMat a, CMat b, DMat c, CMat d, CMat e, DMat f, double& scale,
            double& dif, DArray work, idx lwork, Array<idx> iwork);
// The same, but ijob 1 and 2 give its pq small systems to dlatdf in place of solving them.
Info dtgsy2(char trans, idx ijob, idx m, idx n, CMat a, CMat b, DMat c, CMat d, CMat e, DMat f, double& scale,
            double& rdsum, double& rdscal, Array<idx> iwork, idx& pq);
// rhs := a large x with Z x = rhs + u, from the factors of dgetc2 of order up to 8; rdscal^2 rdsum grows by
// its squares. u has entries of 1 and -1, or for ijob 2 it is a unit vector that Z is far from reaching.
void dlatdf(idx ijob, idx n, CMat z, DArray rhs, double& rdsum, double& rdscal, Array<const idx> ipiv,
            Array<const idx> jpiv);

}  // namespace lapack
