// Error bounds of computed solutions, and solutions improved by their residuals. For each column of X with
// op(A) X = B, ferr bounds the largest error relative to the largest entry, and berr tells by what part the
// entries of A and B must change to make the column exact. work holds 3 n numbers.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// With a triangular A; a substitution leaves nothing to improve.
Info dtrrfs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork);
Info dtprfs(char uplo, char trans, char diag, idx n, idx nrhs, CArray ap, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork);
Info dtbrfs(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork);

}  // namespace lapack
