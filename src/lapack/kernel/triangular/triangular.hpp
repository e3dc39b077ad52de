// Solutions and inverses with triangular matrices. A positive result tells the first zero on the diagonal;
// nothing is changed then.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// B := X with op(A) X = B.
Info dtrtrs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, DMat b);
Info dtptrs(char uplo, char trans, char diag, idx n, idx nrhs, CArray ap, DMat b);
Info dtbtrs(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, DMat b);
// The same without a team of their own; dtbts2 takes one column of B at a time.
Info xdtptrs(char uplo, char trans, char diag, idx n, idx nrhs, CArray ap, DMat b);
Info xdtbtrs(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, DMat b);
Info dtbts2(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, DMat b);

// From this order on. The blocks of a smaller inverse are cut now by rows and now by columns, and spend
// longer on their way between the caches than a team saves.
inline constexpr idx inverse_worth_parts = 300;

// A := inv(A). dtrti2 does it column by column and makes no test for zeros.
Info dtrtri(char uplo, char diag, idx n, DMat a);
Info dtrti2(char uplo, char diag, idx n, DMat a);
Info dtptri(char uplo, char diag, idx n, DArray ap);  // in packed storage

// A := that triangle of U U' or of L' L; dlauu2 does it column by column.
Info dlauum(char uplo, idx n, DMat a);
Info dlauu2(char uplo, idx n, DMat a);

}  // namespace lapack
