// Solutions and inverses with triangular matrices. A positive result tells the first zero on the diagonal;
// nothing is changed then.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// B := X with op(A) X = B.
Info dtrtrs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, DMat b);
// A := inv(A). dtrti2 does it column by column and makes no test for zeros.
Info dtrtri(char uplo, char diag, idx n, DMat a);
Info dtrti2(char uplo, char diag, idx n, DMat a);
Info dtptri(char uplo, char diag, idx n, DArray ap);  // in packed storage

}  // namespace lapack
