// Divide and conquer for an upper bidiagonal matrix of n rows and m = n + sqre columns, sqre 0 or 1.
//
// A centre row (alpha, beta) parts it into nl rows above, with a column more than rows, and nr below. In the
// singular vectors of these two the matrix becomes
//
//   [ z1 z2 ... zn ]     z: alpha times the last entries of the upper right vectors,
//   [    d2        ]        and beta times the first entries of the lower ones
//   [       ...    ]
//   [           dn ]
//
// whose singular values are the roots of a secular equation with the poles d1 = 0, d2, ..., one between each
// two. A tiny z(i), or one of two close poles, deflates first, and k remain. Afterwards d holds the k roots
// ascending and then the deflated values descending; idxq is the permutation that sorts them all.
//
// The explicit form (dlasd0 to dlasd3) multiplies the vectors out. The compact form (dlasda, dlasd6 to
// dlasd8) carries only the first and last entries of the right vectors, vf and vl, and keeps of each merge
// what is needed to apply it later. A positive result means that a leaf or a root did not converge.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack/base/few_poles.hpp"
#include "lapack_ps/singular.hpp"

namespace lapack {

// The values, descending, alone (compq N), with U and VT (I), or with the compact form in q and iq (P).
Info dbdsdc(char uplo, char compq, idx n, DArray d, DArray e, DMat u, DMat vt, DArray q, Array<idx> iq,
            DArray work, Array<idx> iwork);
// The tree with leaves of up to msub rows: the centre, nl and nr of each node.
// Node i has the children 2i and 2i + 1.
void dlasdt(idx n, idx& levels, idx& nodes, Array<idx> centre, Array<idx> nl, Array<idx> nr, idx msub);
// Its number of levels, or 0 where all is one leaf.
idx merge_levels(idx n, idx leaf);

// U and VT must come in as identities.
Info dlasd0(idx n, idx sqre, DArray d, DArray e, DMat u, DMat vt, idx smlsiz, Array<idx> iwork, DArray work);
// One merge, and its deflation.
Info dlasd1(idx nl, idx nr, idx sqre, DArray d, double& alpha, double& beta, DMat u, DMat vt, Array<idx> idxq,
            Array<idx> iwork, DArray work);
Info dlasd2(idx nl, idx nr, idx sqre, idx& k, DArray d, DArray z, double alpha, double beta, DMat u, DMat vt,
            DArray dsigma, DMat u2, DMat vt2, Array<idx> idxp, Array<idx> merged, Array<idx> idxc,
            Array<idx> idxq, Array<idx> coltyp);

// The k values and vectors of a merge that dlasd2 has deflated, with the kernels of one set; null stands for
// those of this processor.
#define DLASD3_PARAMETERS                                                                               \
  idx nl, idx nr, idx sqre, idx k, DArray d, DMat q, CArray dsigma, DMat u, CMat u2, DMat vt, DMat vt2, \
      Array<const idx> idxc, Array<const idx> ctot, DArray z
Info dlasd3_with(const ps::Singular* kernels, DLASD3_PARAMETERS);
template <const ps::Singular* kernels>
Info dlasd3_of(DLASD3_PARAMETERS) {
  return dlasd3_with(kernels, nl, nr, sqre, k, d, q, dsigma, u, u2, vt, vt2, idxc, ctot, z);
}
inline constexpr auto& dlasd3 = dlasd3_of<nullptr>;
using ps::dlasd4;

// The compact form. A node has its own rows in one column of each level, or in two: then they are side by
// side. k, givptr, c and s have an entry a node, in which each level is numbered from right to left.
struct Compact {
  DMat u, vt;       // the vectors of the leaves
  Array<idx> k;     // how many roots
  DMat difl, difr;  // each root minus the pole to its left; to its right, and the length of its right vector
  DMat z, poles;    // poles: the roots, and the poles
  Array<idx> givptr;  // how many rotations deflated
  Mat<idx> givcol;    // their two columns
  Mat<idx> perm;      // the order after deflation
  DMat givnum;        // the sine and cosine of each rotation
  DArray c, s;        // the rotation that folds the extra column into z(1)

  // As dlasda and dlalsa take it: the numbers share the leading dimension of U.
  static Compact given(DMat u, double* vt, Array<idx> k, double* difl, double* difr, double* z, double* poles,
                       Array<idx> givptr, Array<idx> givcol, idx ldgcol, Array<idx> perm, double* givnum,
                       DArray c, DArray s);
  // In columns of n elements, as dbdsdc returns it; givnum and givcol come last.
  static Compact laid_out(idx n, idx leaf, DArray numbers, Array<idx> integers);
  // The form of a block that begins at this row.
  Compact from(idx row) const;
};

// With icompq = 0 only the values are computed.
Info dlasda(idx icompq, idx smlsiz, idx n, idx sqre, DArray d, DArray e, DMat u, double* vt, Array<idx> k,
            double* difl, double* difr, double* z, double* poles, Array<idx> givptr, Array<idx> givcol,
            idx ldgcol, Array<idx> perm, double* givnum, DArray c, DArray s, DArray work, Array<idx> iwork);
Info compact_form(bool vectors, idx smlsiz, idx n, idx sqre, DArray d, DArray e, const Compact& form,
                  DArray work, Array<idx> iwork);
// One merge, its deflation and its secular equation.
Info dlasd6(idx icompq, idx nl, idx nr, idx sqre, DArray d, DArray vf, DArray vl, double& alpha, double& beta,
            Array<idx> idxq, Array<idx> perm, idx& givptr, Array<idx> givcol, idx ldgcol, DMat givnum,
            double* poles, DArray difl, double* difr, DArray z, idx& k, double& c, double& s, DArray work,
            Array<idx> iwork);
Info dlasd7(idx icompq, idx nl, idx nr, idx sqre, idx& k, DArray d, DArray z, DArray zw, DArray vf,
            DArray vfw, DArray vl, DArray vlw, double alpha, double beta, DArray dsigma, Array<idx> merged,
            Array<idx> idxp, Array<idx> idxq, Array<idx> perm, idx& givptr, Array<idx> givcol, idx ldgcol,
            DMat givnum, double& c, double& s);
Info dlasd8(idx icompq, idx k, DArray d, DArray z, DArray vf, DArray vl, DArray difl, DMat difr,
            CArray dsigma, DArray work);

// B := the least-squares solution of least norm, with singular values up to rcond times the largest taken for
// 0.
Info dlalsd(char uplo, idx smlsiz, idx n, idx nrhs, DArray d, DArray e, DMat b, double rcond, idx& rank,
            DArray work, Array<idx> iwork);
// BX := U' B (icompq 0) or V B (1) from the compact form, which is only read. B is destroyed.
Info dlalsa(idx icompq, idx smlsiz, idx n, idx nrhs, DMat b, DMat bx, DMat u, double* vt, Array<idx> k,
            double* difl, double* difr, double* z, double* poles, Array<idx> givptr, Array<idx> givcol,
            idx ldgcol, Array<idx> perm, double* givnum, DArray c, DArray s, DArray work, Array<idx> iwork);
// B := the same for one merge; BX is work.
Info dlals0(idx icompq, idx nl, idx nr, idx sqre, idx nrhs, DMat b, DMat bx, Array<const idx> perm,
            idx givptr, Array<const idx> givcol, idx ldgcol, CMat givnum, const double* poles, CArray difl,
            const double* difr, CArray z, idx k, const double& c, const double& s, DArray work);

}  // namespace lapack
