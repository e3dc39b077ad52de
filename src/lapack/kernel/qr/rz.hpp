// The factorization A = [R 0] Z of an upper trapezoid, m <= n, with Z = Z(1) ... Z(m). Reflector k has its
// unit at position k and its tail in the last l = n - m positions; the tail takes the place of A(k, m+1 : n).
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

Info dtzrzf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork);
// A reflector at a time: without a work area, and with one of m elements and no checks.
Info dtzrqf(idx m, idx n, DMat a, DArray tau);
void dlatrz(idx m, idx n, idx l, DMat a, DArray tau, DArray work);

// C := op(Z) C or C op(Z) for k reflectors: in blocks, and one at a time.
Info dormrz(char side, char trans, idx m, idx n, idx k, idx l, CMat a, CArray tau, DMat c, DArray work,
            idx lwork);
Info dormr3(char side, char trans, idx m, idx n, idx k, idx l, CMat a, CArray tau, DMat c, DArray work);

// dlarf, dlarft and dlarfb for such reflectors; direct must be B and storev R. dlatzm takes the row or column
// of the unit, c1, apart from the others, which have the same leading dimension.
void dlarz(Side side, idx m, idx n, idx l, CVec v, double tau, DMat c, DArray work);
void dlatzm(char side, idx m, idx n, CVec v, double tau, double* c1, DMat c2, DArray work);
void dlarzt(char direct, char storev, idx n, idx k, CMat v, CArray tau, DMat t);
void dlarzb(char side, char trans, char direct, char storev, idx m, idx n, idx k, idx l, CMat v, CMat t,
            DMat c, DMat work);

}  // namespace lapack
