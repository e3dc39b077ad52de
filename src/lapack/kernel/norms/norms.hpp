// Norms by their letter: M the largest entry, 1 or O the largest column sum, I the largest row sum, F or E
// Frobenius; any other letter gives 0. A NaN in the matrix makes each of them NaN.
#pragma once

#include "base/letters.hpp"
#include "lapack/base/fold.hpp"

namespace lapack {

// `work` holds a number for each row. Only row sums, and column sums of symmetric matrices, use it.
double dlange(char norm, idx m, idx n, CMat a, DArray work);
double dlansy(char norm, char uplo, idx n, CMat a, DArray work);
double dlantr(char norm, char uplo, char diag, idx m, idx n, CMat a, DArray work);
double dlantp(char norm, char uplo, char diag, idx n, CArray ap, DArray work);
double dlantb(char norm, char uplo, char diag, idx n, idx k, CMat ab, DArray work);
double dlanhs(char norm, idx n, CMat a, DArray work);
double dlangb(char norm, idx n, idx kl, idx ku, CMat ab, DArray work);
double dlansp(char norm, char uplo, idx n, CArray ap, DArray work);
double dlansb(char norm, char uplo, idx n, idx k, CMat ab, DArray work);
double dlangt(char norm, idx n, CArray dl, CArray d, CArray du);
double dlanst(char norm, idx n, CArray d, CArray e);

}  // namespace lapack
