// Solutions and inverses with triangular matrices. A positive result tells the first zero on the diagonal;
// nothing is changed then.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// B := X with op(A) X = B.
Info dtrtrs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, DMat b);

}  // namespace lapack
