// The generalized singular value decomposition of an m x n matrix A and a p x n matrix B:
//
//   U' A Q = C (0 R),   V' B Q = S (0 R)
//
// R is upper triangular, and its order k + l is the rank of the two together; l is that of B. C has alpha on
// its diagonal, and row i of S has beta(k + i) in column k + i; alpha^2 + beta^2 = 1, and the first k alphas
// are 1. R ends in the last column of A, and its rows beyond m in that of B. The jobs U, V and Q ask for
// those matrices.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// Interchanging alpha(i) and alpha(iwork(i)) for i = k + 1, ..., min(m, k + l) sorts them downwards. work
// holds max(3 n, m, p) + n numbers. 1 says that there was no convergence, or that a matrix is not finite.
Info dggsvd(char jobu, char jobv, char jobq, idx m, idx n, idx p, idx& k, idx& l, DMat a, DMat b,
            DArray alpha, DArray beta, DMat u, DMat v, DMat q, DArray work, Array<idx> iwork);

// Its first half finds the ranks, by the tolerances, and leaves triangles of order k + l and l in the last
// columns.
Info dggsvp(char jobu, char jobv, char jobq, idx m, idx p, idx n, DMat a, DMat b, double tola, double tolb,
            idx& k, idx& l, DMat u, DMat v, DMat q, Array<idx> iwork, DArray tau, DArray work);
// Its second half makes their last l rows parallel. The job I begins with the identity; work holds 2 l
// numbers.
Info dtgsja(char jobu, char jobv, char jobq, idx m, idx p, idx n, idx k, idx l, DMat a, DMat b, double tola,
            double tolb, DArray alpha, DArray beta, DMat u, DMat v, DMat q, DArray work, idx& ncycle);

// The rotations that turn two upper or lower triangles of order 2 into triangles of the other kind, U' A Q
// and V' B Q, with parallel rows. a2 and b2 are the entries off the diagonal.
void dlags2(bool upper, double a1, double a2, double a3, double b1, double b2, double b3, double& csu,
            double& snu, double& csv, double& snv, double& csq, double& snq);
// The smaller singular value of (x y), which are overwritten: 0 for parallel vectors.
void dlapll(idx n, DVec x, DVec y, double& ssmin);

}  // namespace lapack
