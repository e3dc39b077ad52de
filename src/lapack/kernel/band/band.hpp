// General band systems, with kl diagonals below the main one and ku above it. Each routine does what its
// namesake does for full matrices (dgb for dge); the scalings stand beside theirs. The twins have no team of
// their own.
//
// The interchanges give U kl more diagonals, so an array for the factors has kl more rows on top, which need
// not be set. A column of multipliers does not take the interchanges that come after it: it would leave the
// band.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

[[nodiscard]] Info dgbtrf(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv);
[[nodiscard]] Info xdgbtrf(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv);  // checks nothing
Info dgbtf2(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv);

Info dgbtrs(char trans, idx n, idx kl, idx ku, idx nrhs, CMat ab, Array<const idx> ipiv, DMat b);
Info xdgbtrs(char trans, idx n, idx kl, idx ku, idx nrhs, CMat ab, Array<const idx> ipiv, DMat b);
// One column of B at a time.
Info dgbts2(char trans, idx n, idx kl, idx ku, idx nrhs, CMat ab, Array<const idx> ipiv, DMat b);
Info dgbsv(idx n, idx kl, idx ku, idx nrhs, DMat ab, Array<idx> ipiv, DMat b);

// work holds 3 n numbers.
Info dgbcon(char norm, idx n, idx kl, idx ku, CMat ab, Array<const idx> ipiv, double anorm, double& rcond,
            DArray work, Array<idx> iwork);
Info dgbrfs(char trans, idx n, idx kl, idx ku, idx nrhs, CMat ab, CMat afb, Array<const idx> ipiv, CMat b,
            DMat x, DArray ferr, DArray berr, DArray work, Array<idx> iwork);
Info dgbsvx(char fact, char trans, idx n, idx kl, idx ku, idx nrhs, DMat ab, DMat afb, Array<idx> ipiv,
            char& equed, DArray r, DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork);

}  // namespace lapack
