// The singular value decomposition A = U S VT by way of a bidiagonal matrix, with s descending, and least
// squares by it. jacobi.hpp has the other method. A is destroyed; a positive result is that of the bidiagonal
// solver.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// By QR iteration. A job asks for All vectors of its side, the first min(m, n) (S), the same Over A, or None.
// After a failure work(2 ...) holds what is left beside the diagonal. It checks only lwork.
Info dgesvd(char jobu, char jobvt, idx m, idx n, DMat a, DArray s, DMat u, DMat vt, DArray work, idx lwork);
// By divide and conquer, with one job for both sides; O puts the larger of U and VT over A.
Info dgesdd(char jobz, idx m, idx n, DMat a, DArray s, DMat u, DMat vt, DArray work, idx lwork,
            Array<idx> iwork);

// B := the shortest X of the least residual A X - B, where values up to rcond s(1) count as 0. By QR
// iteration, which leaves VT in A unless A is wide enough to be factored first, and by divide and conquer.
Info dgelss(idx m, idx n, idx nrhs, DMat a, DMat b, DArray s, double rcond, idx& rank, DArray work,
            idx lwork);
Info dgelsd(idx m, idx n, idx nrhs, DMat a, DMat b, DArray s, double rcond, idx& rank, DArray work, idx lwork,
            Array<idx> iwork);

}  // namespace lapack
