// The one-sided Jacobi method, for m >= n: pairs of columns are rotated until all are orthogonal. Their
// lengths are then the singular values, each as accurate as the matrix with columns of length 1 is
// well-conditioned, however the columns were scaled. Values that are out of range come back with a factor.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// joba: A is General, or Lower or Upper triangular. jobu: U takes the place of A (U; C: with the tolerance
// work(1) eps) or None. jobv: V, or the rotations are Applied to mv rows, or None. The values are work(1)
// sva; work(2 .. 6): how many are not zero, how many not subnormal, the sweeps, and the largest cosine and
// sine of the last one. 29: thirty sweeps were not enough.
Info dgesvj(char joba, char jobu, char jobv, idx m, idx n, DMat a, DArray sva, idx mv, DMat v, DArray work,
            idx lwork);
// The same on the factor of a pivoted QR factorization, which converges faster.
//
//   joba   which values to keep: C and E all; F and G all, with row pivoting; A those down to eps of the
//          largest; R those up to the first gap. E and G also ask for a condition number
//   jobr   R: tiny columns may be dropped
//   jobt   T: A may be transposed
//   jobp   P: tiny entries may be raised
//
// The values are sva work(1) / work(2). work(3 .. 7) gets three condition numbers and two entropies;
// iwork(1 .. 3) the rank of the factor, how many values are not zero, and whether a column was subnormal.
Info dgejsv(char joba, char jobu, char jobv, char jobr, char jobt, char jobp, idx m, idx n, DMat a,
            DArray sva, DMat u, DMat v, DArray work, idx lwork, Array<idx> iwork);

// Up to nsweep sweeps on A diag(d), whose columns have the lengths sva: over all pairs, or over those with
// one column among the first n1. Afterwards the columns are sorted. nsweep - 1 if they are not yet
// orthogonal.
Info dgsvj0(char jobv, idx m, idx n, DMat a, DArray d, DArray sva, idx mv, DMat v, double eps, double sfmin,
            double tol, idx nsweep, DArray work, idx lwork);
Info dgsvj1(char jobv, idx m, idx n, idx n1, DMat a, DArray d, DArray sva, idx mv, DMat v, double eps,
            double sfmin, double tol, idx nsweep, DArray work, idx lwork);

// dgesvj without checks, where what stands outside a triangle counts, though it is too small to be measured.
Info jacobi_on_perturbed(char joba, char jobv, idx m, idx n, bool left, DMat a, DArray sva, DMat v,
                         DArray work);

// The lengths of the columns of A, or of its triangle L or U, times `scale`, which is 1 unless one overflows.
struct ColumnLengths {
  double scale = 1, largest = 0, least;  // the least that is not 0
  bool infinite = false;                 // an entry; then the rest is not measured

  ColumnLengths(char part, idx m, idx n, CMat a, DArray lengths);
};

}  // namespace lapack
