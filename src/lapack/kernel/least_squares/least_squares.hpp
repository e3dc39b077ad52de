// Least squares by orthogonal factorizations. B has room for max(m, n) rows, and the solutions take its
// place.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// For A of full rank: the least residual op(A) X - B, or the shortest X if there are many without any. A
// positive result tells a zero on the diagonal of the triangular factor.
Info dgels(char trans, idx m, idx n, idx nrhs, DMat a, DMat b, DArray work, idx lwork);

// For any A: the shortest X of the least residual. The rank is the order of the largest leading triangle of
// the QR factorization with pivoting whose estimated condition is at most 1 / rcond. dgelsx is not blocked,
// and has max(min(m, n) + 3n, 2 min(m, n) + nrhs) elements of work.
Info dgelsy(idx m, idx n, idx nrhs, DMat a, DMat b, Array<idx> jpvt, double rcond, idx& rank, DArray work,
            idx lwork);
Info dgelsx(idx m, idx n, idx nrhs, DMat a, DMat b, Array<idx> jpvt, double rcond, idx& rank, DArray work);
// A step of that estimate: from the largest (job 1) or smallest (2) singular value sest of a triangle L of
// order j and its vector x to those of [L 0; w' gamma], sestpr and (s x, c).
void dlaic1(idx job, idx j, CArray x, double sest, CArray w, double gamma, double& sestpr, double& s,
            double& c);

// A = QR and B = QTZ, for n rows; A = RQ and B = ZTQ, for n columns.
[[nodiscard]] Info dggqrf(idx n, idx m, idx p, DMat a, DArray taua, DMat b, DArray taub, DArray work,
                          idx lwork);
[[nodiscard]] Info dggrqf(idx m, idx p, idx n, DMat a, DArray taua, DMat b, DArray taub, DArray work,
                          idx lwork);
// The least |c - A x| with B x = d; and the least |y| with d = A x + B y. The result 1 tells that the
// triangle of B is singular, 2 that of A.
Info dgglse(idx m, idx n, idx p, DMat a, DMat b, DArray c, DArray d, DArray x, DArray work, idx lwork);
Info dggglm(idx n, idx m, idx p, DMat a, DMat b, DArray d, DArray x, DArray y, DArray work, idx lwork);

}  // namespace lapack
