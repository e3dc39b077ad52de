// Elementary reflectors H = I - tau v v'. One entry of v is 1, its unit, and is not stored; the others that
// are not zero by construction are its tail. tau = 0 stands for the identity. block.hpp has blocks of them.
#pragma once

#include <initializer_list>

#include "lapack/base/check.hpp"
#include "lapack_ps/reflectors.hpp"

namespace lapack {

// The reflector of order n that turns (alpha, x) into (beta, 0): alpha gets beta, x the tail. beta has the
// sign opposite to alpha's, unless x is zero; that of dlarfp is never negative.
void dlarfg(idx n, double& alpha, DVec x, double& tau);
void dlarfp(idx n, double& alpha, DVec x, double& tau);
// dlarfg for a caller that has the sum of the squares of x in r. The caller still multiplies x by the r that
// comes back. The sum is used only if `unsafe` is 0.
void dlarfgn(idx n, double& alpha, DVec x, double& r, double& tau, idx unsafe);
// unsafe := 1 if some |x(i)| is below the threshold, infinite or NaN, else 0.
void dcheckvec(idx n, CArray x, double threshold, idx& unsafe);

// C := H C or C H, with n or m elements of work. dlarf needs the unit stored in v, and skips the zeros at the
// end of v and C. dlarf1 takes v(k) for 1 without looking.
void dlarf(Side side, idx m, idx n, CVec v, double tau, DMat c, DArray work);
void shared_dlarf(Side side, idx m, idx n, CVec v, double tau, DMat c, DArray work);  // the public one
void dlarf1(Side side, idx m, idx n, idx k, CVec v, double tau, DMat c, DArray work);
using ps::dlarfx, ps::drot2, ps::drot3;

// The same, wherever the rows (or columns) of C lie that H mixes: that of the unit, and those of each block
// of the tail. They have `length` elements, and so has work.
struct Tail {
  idx n;
  CVec v;
  DMat c;
};
void reflect(Side side, idx length, double tau, DVec unit, std::initializer_list<Tail> tail, DArray work);

// The last row and the last column that are not zero, or 0.
idx iladlr(idx m, idx n, CMat a);
idx iladlc(idx m, idx n, CMat a);

// The triangular factor T of k reflectors of order n, and C := op(H) C or C op(H) for their product H. direct
// is F or B, storev C or R. work has k columns of n or m elements, and nothing between them is touched.
void dlarft(char direct, char storev, idx n, idx k, CMat v, CArray tau, DMat t);
void dlarfb(char side, char trans, char direct, char storev, idx m, idx n, idx k, CMat v, CMat t, DMat c,
            DMat work);

}  // namespace lapack
