// Estimates of rcond = 1 / (|A| |inv(A)|), in the 1-norm for norm 1 or O and in that of row sums for I. It is
// 0 when A is singular to working precision.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// From the LU factors of A and its norm; work holds 4 n numbers.
Info dgecon(char norm, idx n, CMat a, double anorm, double& rcond, DArray work, Array<idx> iwork);

// Of triangular matrices; work holds 3 n numbers.
Info dtrcon(char norm, char uplo, char diag, idx n, CMat a, double& rcond, DArray work, Array<idx> iwork);
Info dtpcon(char norm, char uplo, char diag, idx n, CArray ap, double& rcond, DArray work, Array<idx> iwork);
Info dtbcon(char norm, char uplo, char diag, idx n, idx kd, CMat ab, double& rcond, DArray work,
            Array<idx> iwork);

}  // namespace lapack
