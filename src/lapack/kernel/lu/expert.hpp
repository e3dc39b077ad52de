#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// X := the solution of op(A) X = B with error bounds, improved by its residuals. fact: F takes the factors in
// af and ipiv, and equed, r and c say how A was scaled; N factors A; E scales it first where that is worth
// it. work holds 4 n numbers; the first becomes the largest entry of A divided by that of U.
// A positive result up to n tells the first zero on the diagonal of U, and X is left alone; n + 1 says that A
// is singular to working precision.
Info dgesvx(char fact, char trans, idx n, idx nrhs, DMat a, DMat af, Array<idx> ipiv, char& equed, DArray r,
            DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);

}  // namespace lapack
