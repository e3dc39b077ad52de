// Selected eigenvalues and eigenvectors of a symmetric tridiagonal matrix T with the diagonal d and e beside
// it; e2 holds the squares of e. range is A for all, V for those in (vl, vu], I for the numbers il to iu from
// below. T falls into blocks, of which number k ends at row isplit(k); iblock tells the block of each
// eigenvalue.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// By bisection; order B sorts them block by block, E all together. work holds 4 n numbers, iwork 3 n. The
// result has 1 set if some did not converge, and their iblock is then negative; 2 if some are missing. It is
// 4, and m = 0, when the counts make no sense, as with entries that are not finite.
Info dstebz(char range, char order, idx n, const double& vl, const double& vu, const idx& il, const idx& iu,
            double abstol, CArray d, CArray e, idx& m, idx& nsplit, DArray w, Array<idx> iblock,
            Array<idx> isplit, DArray work, Array<idx> iwork);
// Its kernel, on intervals whose ends are the two columns of ab and their Sturm counts those of nab. Job 1
// counts; 2 bisects until every eigenvalue is enclosed; 3 seeks, from c on, points with the counts nval.
// Returns how many intervals did not converge, or mmax + 1 when there is no room for more.
Info dlaebz(idx job, idx steps, idx n, idx mmax, idx minp, idx nbmin, double abstol, double reltol,
            double pivmin, CArray d, CArray e, CArray e2, Array<idx> nval, DArray ab, DArray c, idx& mout,
            Array<idx> nab, DArray work = {}, Array<idx> iwork = {});

// The vectors for the values of dstebz, by inverse iteration; the largest entry of each is positive. work
// holds 5 n numbers, iwork n. Returns how many did not converge; ifail lists them.
Info dstein(idx n, CArray d, CArray e, idx m, CArray w, Array<const idx> iblock, Array<const idx> isplit,
            DMat z, DArray work, Array<idx> iwork, Array<idx> ifail);
// T - lambda I = P L U for the diagonal a with b above and c below it; d gets the second diagonal above that
// of U. in(k) = 1 tells an interchange, in(n) the first pivot that is small.
Info dlagtf(idx n, DArray a, double lambda, DArray b, DArray c, double tol, DArray d, Array<idx> in);
// Solves with these factors (job 1) or their transpose (2), and returns the row that would overflow. With -1
// and -2 such pivots are moved by tol instead, which is chosen if it is not positive.
Info dlagts(idx job, idx n, CArray a, CArray b, CArray c, CArray d, Array<const idx> in, DArray y,
            double& tol);

// The distance of each eigenvalue (job E) or singular value (L, R) in the sorted d to its nearest neighbour:
// the reciprocal condition number of its vector.
Info ddisna(char job, idx m, idx n, CArray d, DArray sep);

// By multiple relatively robust representations, in O(n) operations a vector. e has room for n. Vector j is
// zero outside the rows isuppz(2j - 1) to isuppz(2j). Z has nzc columns; nzc = -1 asks how many are needed.
// tryrac asks for high relative accuracy and is cleared if T does not allow it. What this method cannot solve
// goes to dstebz and dstein. The result 11 tells entries that are not finite.
Info dstemr(char jobz, char range, idx n, DArray d, DArray e, const double& vl, const double& vu,
            const idx& il, const idx& iu, idx& m, DArray w, DMat z, idx nzc, Array<idx> isuppz, idx& tryrac,
            DArray work, idx lwork, Array<idx> iwork, idx liwork);
// The same without tryrac; abstol is not used.
Info dstegr(char jobz, char range, idx n, DArray d, DArray e, const double& vl, const double& vu,
            const idx& il, const idx& iu, const double* abstol, idx& m, DArray w, DMat z, Array<idx> isuppz,
            DArray work, idx lwork, Array<idx> iwork, idx liwork);
// All pairs, n >= 2, without checks.
Info all_pairs_by_mrrr(idx n, DArray d, DArray e, DArray w, DMat z, Array<idx> isuppz, bool tryrac,
                       DArray work, Array<idx> iwork);

// --- the steps of dstemr ---
// Eigenvalue i lies within werr(i) of w(i), and wgap(i) before the next such interval.

// 0 if T is so dominated by its diagonal that it determines its eigenvalues to high relative accuracy.
Info dlarrr(idx n, CArray d, CArray e);
// Splits where e is small: beside its neighbours in d, or with spltol < 0 beside the norm.
Info dlarra(idx n, CArray d, DArray e, DArray e2, double spltol, double norm, idx& nsplit, Array<idx> isplit);
// Replaces each block by L D L' = T - sigma I, with sigma in its last e, and encloses the wanted eigenvalues
// of that. indexw numbers them within their block; gers gets Gerschgorin's intervals.
Info dlarre(char range, idx n, double& vl, double& vu, const idx& il, const idx& iu, DArray d, DArray e,
            DArray e2, double rtol1, double rtol2, double spltol, idx& nsplit, Array<idx> isplit, idx& m,
            DArray w, DArray werr, DArray wgap, Array<idx> iblock, Array<idx> indexw, DArray gers,
            double& pivmin, DArray work, Array<idx> iwork);
// The vectors dol to dou from these representations; w gets the eigenvalues of T.
Info dlarrv(idx n, double vl, const double* vu, DArray d, DArray l, double pivmin, Array<const idx> isplit,
            idx m, idx dol, idx dou, double minrgp, double& rtol1, double& rtol2, DArray w, DArray werr,
            DArray wgap, Array<const idx> iblock, Array<const idx> indexw, CArray gers, DMat z,
            Array<idx> isuppz, DArray work, Array<idx> iwork);
// A representation shifted by sigma to one end of the cluster first ... last. ld(i) = l(i) d(i).
Info dlarrf(idx n, CArray d, CArray l, CArray ld, idx first, idx last, CArray w, CArray wgap, CArray werr,
            double spdiam, double left_gap, double right_gap, double pivmin, double& sigma, DArray dplus,
            DArray lplus, DArray work);
// The vector for lambda on the rows b1 to bn, from the factorization twisted at r, or at the best row for
// r = 0. It has z(r) = 1, the squared length ztz, and the Rayleigh quotient lambda + rqcorr.
void dlar1v(idx n, idx b1, idx bn, double lambda, CArray d, CArray l, CArray ld, CArray lld, double pivmin,
            double gaptol, DArray z, bool wants_count, idx& negcnt, double& ztz, double& mingma, idx& r,
            Array<idx> isuppz, double& nrminv, double& resid, double& rqcorr, DArray work);

// dstebz for a matrix that is split already, to a relative tolerance. (wl, wu] holds what was found.
Info dlarrd(char range, char order, idx n, const double& vl, const double& vu, const idx& il, const idx& iu,
            CArray gers, double reltol, CArray d, CArray e, CArray e2, double pivmin, idx nsplit,
            Array<const idx> isplit, idx& m, DArray w, DArray werr, double& wl, double& wu, Array<idx> iblock,
            Array<idx> indexw, DArray work, Array<idx> iwork);
// Eigenvalue number iw of T alone, between the bounds gl and gu; -1 if it does not converge.
Info dlarrk(idx n, idx iw, double gl, double gu, CArray d, CArray e2, double pivmin, double reltol, double& w,
            double& werr);
// Narrow the intervals of the eigenvalues first ... last of T (dlarrj) or L D L' (dlarrb). Number i stands at
// i - offset. The work areas are not used.
Info dlarrj(idx n, CArray d, CArray e2, idx first, idx last, double rtol, idx offset, DArray w, DArray werr,
            DArray work, Array<idx> iwork, double pivmin, double spdiam);
Info dlarrb(idx n, CArray d, CArray lld, idx first, idx last, double rtol1, double rtol2, idx offset,
            DArray w, DArray wgap, DArray werr, DArray work, Array<idx> iwork, double pivmin, double spdiam,
            idx twist);
// How many eigenvalues of L D L' lie below sigma; pivmin is not used.
idx dlaneg(idx n, CArray d, CArray lld, double sigma, const double* pivmin, idx twist);
// How many of T (job T) or L D L', with e for L, lie in (vl, vu], up to vl and up to vu.
Info dlarrc(char job, idx n, double vl, double vu, CArray d, CArray e, const double* pivmin, idx& inside,
            idx& left, idx& right);

}  // namespace lapack
