// Symmetric band matrices with kd diagonals on each side, and the way to tridiagonal form that leads through
// them. Q' A Q has the diagonal d and e beside it. vect: N wants no Q, V forms it, U multiplies the given Q
// by it.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// work holds n numbers. d and e also stay in AB.
Info dsbtrd(char vect, char uplo, idx n, idx kd, DMat ab, DArray d, DArray e, DMat q, DArray work);
// A := X' A X, with its band, where X' B X = I for the B whose split factor dpbstf left in BB. vect is N or
// V.
Info dsbgst(char vect, char uplo, idx n, idx ka, idx kb, DMat ab, CMat bb, DMat x, DArray work);

// A full matrix in two stages: to a band with matrix products, and on from there. jobz is as vect, but V
// forms Q in A. No argument is checked, and nothing is done for n <= 2 or kd = n - 1. The forms ao_ may give
// the first stage of a large matrix to a coprocessor, and ao_dsyrdb2 then chooses kd anew.
using TwoStages = Info(char jobz, char uplo, idx n, idx kd, DMat a, DArray d, DArray e, DArray tau, DMat q,
                       DArray work, idx lwork);
TwoStages dsyrdb, ao_dsyrdb, ao_dsyrdb2;
double best_work_of_dsyrdb(bool vectors, idx n, idx kd);
// Its panels: the QR (L) or QL (U) factorization of A, m x nb, with Q = I - Y V'. dsyrb2m may use a team; it
// needs m >= nb, and nb (nb + threads) numbers in `buffer`.
void dsyrb2(Uplo uplo, idx m, idx nb, DMat a, DArray tau, DMat v, DMat y);
void dsyrb2m(Uplo uplo, idx m, idx nb, DMat a, DArray tau, DMat v, DMat y, DArray buffer);

// The second stage. AB has 2 kd rows, since bulges need room: a lower band begins in the first row and an
// upper one ends in the last. These differ in the lengths that they ask for; dsbrdbn is for N and U and tells
// no handler.
using SecondStage = Info(char vect, char uplo, idx n, idx kd, DMat ab, DArray d, DArray e, DMat q,
                         DArray work, idx lwork);
SecondStage dsbrdb, dsbrdbm;
Info dsbrdbn(idx n, idx kd, DMat ab, DArray d, DArray e, DArray work, idx lwork);
// What they do, on a lower band. Q, if it is not null, is multiplied. `work` holds kd numbers, or n with Q.
void chase_bulges(idx n, idx kd, DMat ab, DArray d, DArray e, DMat q, DArray work);

// Multiplies Q, n x m, by the reflectors of kd sweeps of it (layers.hpp). work holds max(n, m) numbers.
void dlaeh2(idx n, idx m, idx kd, CArray tau, CMat v, DMat q, DArray work);
void xdlaeh2(idx n, idx m, idx kd, CArray tau, CMat v, DMat q, DArray work);
// Its steps: build a layer in the buffer, and apply it to the rows (chunk - 1) kd + 1 to chunk kd.
void dlaewyc(idx layer, idx n, idx m, idx kd, CArray tau, CMat v, DArray buffer, DArray work);
void dlaewyi(idx layer, idx chunk, idx n, idx m, idx kd, const double* v, const idx* ldv, DArray buffer,
             DMat q);

}  // namespace lapack
