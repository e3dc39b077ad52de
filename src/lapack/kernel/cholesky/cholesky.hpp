// Symmetric positive definite matrices in full, packed and band storage: A = U' U or A = L L', in the
// triangle that uplo names. A positive result of a factorization is the order of the first leading block that
// is not positive definite.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := its factor. No argument is checked.
Info dpotrf(char uplo, idx n, DMat a);
// For the drivers: the place where coprocessors may take a share.
Info ao_dpotrf(char uplo, idx n, DMat a);
// The same with checks, on the calling thread, and without reports to the progress handler.
Info dpotf2(char uplo, idx n, DMat a);
// dpotrf without a team of its own; true when the progress handler stopped it. That hears of `thread`, and of
// the columns as if `offset` more stood to their left.
bool xdpotrf(char uplo, idx n, DMat a, idx& info);
bool dpotrf_local(char uplo, idx n, DMat a, idx& info, idx thread, idx offset);

// In packed storage; xdpptrf has no team of its own.
Info dpptrf(char uplo, idx n, DArray ap);
Info xdpptrf(char uplo, idx n, DArray ap);
// With kd diagonals on each side, in band storage; dpbtf2 goes column by column and makes no reports.
Info dpbtrf(char uplo, idx n, idx kd, DMat ab);
Info dpbtf2(char uplo, idx n, idx kd, DMat ab);
// A = S' S, where S has the band of A and is upper triangular in its first split_point() rows, lower
// triangular in the others. A positive result tells the pivot that was not positive.
Info dpbstf(char uplo, idx n, idx kd, DMat ab);
constexpr idx split_point(idx n, idx kd) { return min(n, (n + kd) / 2); }

// Estimates of rcond = 1 / (|A| |inv(A)|) in the 1-norm, from the factor and |A|; work holds 3 n numbers.
Info dpocon(char uplo, idx n, CMat a, double anorm, double& rcond, DArray work, Array<idx> iwork);
Info dppcon(char uplo, idx n, CArray ap, double anorm, double& rcond, DArray work, Array<idx> iwork);
Info dpbcon(char uplo, idx n, idx kd, CMat ab, double anorm, double& rcond, DArray work, Array<idx> iwork);

}  // namespace lapack
