// Reductions of a symmetric matrix, of which the triangle `uplo` is stored in full or packed.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// Q' A Q is tridiagonal, with the diagonal d and e beside it, which also stay in A. Q is a product of n - 1
// reflectors with the factors tau: that of column j has its unit beside the diagonal and its tail beyond.
// They begin with the first column of a lower triangle and the last of an upper one. dsytrd checks no
// argument.
Info dsytrd(char uplo, idx n, DMat a, DArray d, DArray e, DArray tau, DArray work, idx lwork);
Info dsptrd(char uplo, idx n, DArray ap, DArray d, DArray e, DArray tau);
// The length of the work area that dsytrd asks for.
idx best_work_of_dsytrd(char uplo, idx n);
// The same on the calling thread.
Info xdsytrd(char uplo, idx n, DMat a, DArray d, DArray e, DArray tau, DArray work, idx lwork);
Info xdsptrd(char uplo, idx n, DArray ap, DArray d, DArray e, DArray tau);
// Without a work area: dsytd2 and dsptd2 a column at a time, dsytd3 with a team.
Info dsytd2(Uplo uplo, idx n, DMat a, DArray d, DArray e, DArray tau);
Info dsytd3(Uplo uplo, idx n, DMat a, DArray d, DArray e, DArray tau);
Info dsptd2(char uplo, idx n, DArray ap, DArray d, DArray e, DArray tau);

// The first nb of these reflectors, V, with their units stored. The rest of A is still to become
// A - V W' - W V'. dlatdp leaves W in the first nb columns of work, and a copy of V in the next.
void dlatrd(Uplo uplo, idx n, idx nb, DMat a, DArray e, DArray tau, DMat w);
void xdlatrd(Uplo uplo, idx n, idx nb, DMat a, DArray e, DArray tau, DMat w);
void dlatdp(Uplo uplo, idx n, idx nb, DArray ap, DArray e, DArray tau, DMat work);

// Turns A x = lambda B x (itype 1), A B x = lambda x (2) or B A x = lambda x (3) into a standard problem.
// With the Cholesky factor of B = L L' given, A := inv(L) A inv(L') for itype 1, else L' A L. dsygst checks
// no argument; dsygs2 and dspgst go a column at a time.
Info dsygst(idx itype, char uplo, idx n, DMat a, CMat b);
Info dsygs2(idx itype, char uplo, idx n, DMat a, CMat b);
Info dspgst(idx itype, char uplo, idx n, DArray ap, CArray bp);

}  // namespace lapack
