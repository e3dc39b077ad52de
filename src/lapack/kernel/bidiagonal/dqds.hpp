// The differential quotient-difference algorithm with shifts, dqds.
//
// A bidiagonal matrix B with the squares q(k) on its diagonal and e(k) beside it stands for T = B'B. One
// transform finds, without subtracting anything but the shift tau, the bidiagonal of BB' - tau:
//
//   d = q(1) - tau
//   for each k:  q'(k) = d + e(k),  e'(k) = e(k) q(k+1) / q'(k),  d = d q(k+1) / q'(k) - tau
//
// It succeeds while all d stay positive, and then keeps every eigenvalue to high relative accuracy. The last
// e tends to 0, and the last q plus the sum sigma of the shifts is an eigenvalue. The least d is a little
// above the least eigenvalue, which guides the next shift.
//
// Z holds two sets of q and e interleaved; a transform reads set pp, 0 or 1, and writes the other. An e of
// set 0 that is not positive ends a block, and is minus the sigma of that block.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// The eigenvalues of q(1), e(1), q(2), ... in z, descending; z has room for 4n. Statistics follow at z(2n+1).
// 2: a block took too many steps, and z holds what is left to do in the form in which it came.
Info dlasq2(idx n, DArray z);
// The same with another limit than 100 steps for each row of a block; it must be even.
Info dqds(idx n, DArray z, idx steps_per_row);

// One step on the block i0 to n0: deflates what has converged, chooses a shift and transforms. pp = 2 means
// 0, and that the block was just reversed.
void dlasq3(idx i0, idx& n0, DArray z, idx& pp, double& dmin, double& sigma, double& desig, double& qmax,
            idx& nfail, idx& iter, idx& ndiv, bool ieee, idx& ttype, double& dmin1, double& dmin2, double& dn,
            double& dn1, double& dn2, double& g, double& tau);
// The next shift and its type; the block ended at n0in before the last deflation.
void dlasq4(idx i0, idx n0, CArray z, idx pp, idx n0in, double dmin, double dmin1, double dmin2, double dn,
            double dn1, double dn2, double& tau, idx& ttype, double& g);
// One transform. dn, dn1 and dn2 are the last three d; dmin is the least of all, dmin1 and dmin2 leave out
// the last one and two. Without `ieee` it stops at the first negative d.
void dlasq5(idx i0, idx n0, DArray z, idx pp, double& tau, double sigma, double& dmin, double& dmin1,
            double& dmin2, double& dn, double& dn1, double& dn2, bool ieee, double eps);
// One without a shift that guards against underflow.
void dlasq6(idx i0, idx n0, DArray z, idx pp, double& dmin, double& dmin1, double& dmin2, double& dn,
            double& dn1, double& dn2);

// One of the two sets in Z.
template <class T>
struct QdSet {
  Array<T> z;
  idx pp;

  T& q(idx k) const { return z(4 * k - 3 + pp); }
  T& e(idx k) const { return z(4 * k - 1 + pp); }
  QdSet other() const { return {z, 1 - pp}; }
};

}  // namespace lapack
