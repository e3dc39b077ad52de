// The reduction B = Q' A P to bidiagonal form, with diagonal d and e beside it.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// B is upper for m >= n, else lower. The reflectors of Q stand in the columns of A below B, those of P in the
// rows beside it. dgebrd checks nothing.
Info dgebrd(idx m, idx n, DMat a, DArray d, DArray e, DArray tauq, DArray taup, DArray work, idx lwork);
// A reflector at a time, with max(m, n) elements of work.
Info dgebd2(idx m, idx n, DMat a, DArray d, DArray e, DArray tauq, DArray taup, DArray work);
// The first nb rows and columns, with the units of their reflectors V and U in place of B. The rest of A
// still lacks the update - V Y' - X U.
void dlabrd(idx m, idx n, idx nb, DMat a, DArray d, DArray e, DArray tauq, DArray taup, DMat x, DMat y);
void xdlabrd(idx m, idx n, idx nb, DMat a, DArray d, DArray e, DArray tauq, DArray taup, DMat x, DMat y);

// A band matrix, by rotations; B is always upper. vect asks for Q, P (which gives P'), Both or None, and
// C := Q' C.
Info dgbbrd(char vect, idx m, idx n, idx ncc, idx kl, idx ku, DMat ab, DArray d, DArray e, DMat q, DMat pt,
            DMat c, DArray work);

}  // namespace lapack
