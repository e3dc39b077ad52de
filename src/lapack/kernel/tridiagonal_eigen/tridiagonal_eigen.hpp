// All eigenvalues and eigenvectors of a symmetric tridiagonal matrix T with the diagonal d and e beside it.
// d gets the eigenvalues in ascending order, and e is destroyed. compz: N wants no vectors, I those of T in
// Z, and V multiplies the given Z by them.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// The eigenvalues of [a b; b c], rt1 the larger in magnitude, and its unit eigenvector (cs, sn).
void dlae2(double a, double b, double c, double& rt1, double& rt2);
void dlaev2(double a, double b, double c, double& rt1, double& rt2, double& cs, double& sn);

// By QL and QR sweeps; dsterf needs no square roots. work holds 2 n - 2 numbers if vectors are wanted. A
// positive result counts the entries of e that did not reach zero, and d is then not sorted.
Info dsteqr(char compz, idx n, DArray d, DArray e, DMat z, DArray work);
Info dsterf(idx n, DArray d, DArray e);
// One QL (dlaq6) or QR sweep (dlaq5) over rotations + 1 rows. With icompz > 0 the cosines go to w(1) ... and
// the sines to w(offset + 1) ...
void dlaq6(idx icompz, idx rotations, DArray d, DArray e, DArray w, idx offset);
void dlaq5(idx icompz, idx rotations, DArray d, DArray e, DArray w, idx offset);
// For a positive definite T, to high relative accuracy and in descending order; work holds 4 n numbers. A
// result up to n tells a leading block that is not definite, a larger one that the iteration failed.
Info dpteqr(char compz, idx n, DArray d, DArray e, DMat z, DArray work);

// The last row of the block that begins at `row`: the e behind it is negligible beside its neighbours in d.
idx end_of_block(idx n, CArray d, CArray e, idx row);
// Sorts d, and the columns of Z along with it.
void sort_with_vectors(idx n, DArray d, DMat z);

// By divide and conquer. A positive result first * (n + 1) + last tells the rows where it failed.
Info dstedc(char compz, idx n, DArray d, DArray e, DMat z, DArray work, idx lwork, Array<idx> iwork,
            idx liwork);
// The same without splitting and scaling. icompq is 0 for N, 1 for V with qsiz rows, 2 for I. work holds
// 4 n + n^2 numbers, for V n^2 more, and iwork 5 n. xdlaed0 has no team of its own.
Info dlaed0(idx icompq, idx qsiz, idx n, DArray d, DArray e, DMat q, DMat qstore, DArray work,
            Array<idx> iwork);
Info xdlaed0(idx icompq, idx qsiz, idx n, DArray d, DArray e, DMat q, DMat qstore, DArray work,
             Array<idx> iwork);

// Merges the solved halves of order `cut` and n - cut that rho couples. indxq sorts each half, and then all.
Info dlaed1(idx n, DArray d, DMat q, Array<idx> indxq, double& rho, idx cut, DArray work, Array<idx> iwork);
// Its two steps: deflation leaves a secular equation of order k, whose vectors then multiply those in q2.
Info dlaed2(idx& k, idx n, idx n1, DArray d, DMat q, Array<idx> indxq, double& rho, DArray z, DArray dlamda,
            DArray w, DArray q2, Array<idx> indx, Array<idx> indxc, Array<idx> indxp, Array<idx> coltyp);
Info dlaed3(idx k, idx n, idx n1, DArray d, DMat q, double rho, DArray dlamda, CArray q2,
            Array<const idx> indx, Array<const idx> ctot, DArray w, DArray s);

// The same merge for a caller who keeps the vectors of T as a tree of factors: for each merge its rotations,
// its permutation and the vectors of its secular equation. dlaeda recovers z from that tree.
Info dlaed7(idx icompq, idx n, idx qsiz, idx tlvls, idx curlvl, idx curpbm, DArray d, DMat q,
            Array<idx> indxq, double& rho, idx cut, DArray qstore, Array<idx> qptr, Array<idx> prmptr,
            Array<idx> perm, Array<idx> givptr, Array<idx> givcol, DArray givnum, DArray work,
            Array<idx> iwork);
Info dlaed8(idx icompq, idx& k, idx n, idx qsiz, DArray d, DMat q, Array<idx> indxq, double& rho, idx cut,
            DArray z, DArray dlamda, DMat q2, DArray w, Array<idx> perm, idx& rotations, Array<idx> givcol,
            DArray givnum, Array<idx> indxp, Array<idx> indx);
Info dlaed9(idx k, idx kstart, idx kstop, idx n, DArray d, DMat q, double rho, DArray dlamda, DArray w,
            DMat s);
Info dlaeda(idx n, idx tlvls, idx curlvl, idx curpbm, Array<const idx> prmptr, Array<const idx> perm,
            Array<const idx> givptr, Array<const idx> givcol, CArray givnum, CArray q, Array<const idx> qptr,
            DArray z, DArray ztemp);
// Where the record of a node stands in a tree of 2^levels leaves. These are level 0; numbers count from 0.
constexpr idx tree_entry(idx levels, idx level, idx number) {
  return 1 + (idx(2) << levels) - (idx(2) << (levels - level)) + number;
}

}  // namespace lapack
