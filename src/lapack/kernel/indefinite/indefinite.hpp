// Symmetric indefinite systems in full and packed storage: A = U D U' or A = L D L', where D has blocks of
// order 1 and 2 on its diagonal (pivots.hpp). The other routines do what their namesakes do for general
// matrices. The twins have no team of their own.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := D and the multipliers. A positive result tells the first block that was found to be zero; the factors
// are complete all the same. dsytf2 and dsptf2 go column by column and make no reports.
[[nodiscard]] Info dsytrf(char uplo, idx n, DMat a, Array<idx> ipiv, DArray work, idx lwork);
Info dsytf2(char uplo, idx n, DMat a, Array<idx> ipiv);
[[nodiscard]] Info dsptrf(char uplo, idx n, DArray ap, Array<idx> ipiv);
Info dsptf2(char uplo, idx n, DArray ap, Array<idx> ipiv);
// One panel of it, with its update of the rest: kb := nb - 1 or nb columns, or all if nb >= n. W has n rows
// and nb columns; for a packed matrix nb more, and nb for each thread. A uplo of T there asks for their
// number.
Info dlasyf(Uplo uplo, idx n, idx nb, idx& kb, DMat a, Array<idx> ipiv, DMat w);
Info xdlasyf(Uplo uplo, idx n, idx nb, idx& kb, DMat a, Array<idx> ipiv, DMat w);
Info dlaspf(char uplo, idx n, idx nb, idx& kb, DArray ap, Array<idx> ipiv, DMat w);
Info xdlaspf(char uplo, idx n, idx nb, idx& kb, DArray ap, Array<idx> ipiv, DMat w);

// dsyts2 and dspts2 go column by column through the factor.
Info dsytrs(char uplo, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b);
Info xdsytrs(char uplo, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b);
Info dsyts2(char uplo, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b);
Info dsptrs(char uplo, idx n, idx nrhs, CArray ap, Array<const idx> ipiv, DMat b);
Info xdsptrs(char uplo, idx n, idx nrhs, CArray ap, Array<const idx> ipiv, DMat b);
Info dspts2(char uplo, idx n, idx nrhs, CArray ap, Array<const idx> ipiv, DMat b);
// Makes the factor a true unit triangle (way C), with all interchanges and with the entries beside the
// diagonal of D in the n numbers of work, or undoes that (R). dsytrs2 solves between the two.
Info dsyconv(char uplo, char way, idx n, DMat a, Array<const idx> ipiv, DArray work);
Info dsytrs2(char uplo, idx n, idx nrhs, DMat a, Array<const idx> ipiv, DMat b, DArray work);

// work holds n numbers.
Info dsytri(char uplo, idx n, DMat a, Array<const idx> ipiv, DArray work);
Info dsptri(char uplo, idx n, DArray ap, Array<const idx> ipiv, DArray work);
Info dsysv(char uplo, idx n, idx nrhs, DMat a, Array<idx> ipiv, DMat b, DArray work, idx lwork);
Info dspsv(char uplo, idx n, idx nrhs, DArray ap, Array<idx> ipiv, DMat b);

// work holds 2 n numbers.
Info dsycon(char uplo, idx n, CMat a, Array<const idx> ipiv, double anorm, double& rcond, DArray work,
            Array<idx> iwork);
Info dspcon(char uplo, idx n, CArray ap, Array<const idx> ipiv, double anorm, double& rcond, DArray work,
            Array<idx> iwork);
// work holds 3 n numbers. The drivers do not scale.
Info dsyrfs(char uplo, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork);
Info dsprfs(char uplo, idx n, idx nrhs, CArray ap, CArray afp, Array<const idx> ipiv, CMat b, DMat x,
            DArray ferr, DArray berr, DArray work, Array<idx> iwork);
Info dsysvx(char fact, char uplo, idx n, idx nrhs, CMat a, DMat af, Array<idx> ipiv, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, idx lwork, Array<idx> iwork);
Info dspsvx(char fact, char uplo, idx n, idx nrhs, CArray ap, DArray afp, Array<idx> ipiv, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);

// Powers of two that give the rows of diag(s) |A| diag(s) sums near 1; scond and amax as in dpoequ. A
// positive result tells a row of zeros, and -1 without a report that the iteration broke down. work holds 3 n
// numbers.
Info dsyequb(char uplo, idx n, CMat a, DArray s, double& scond, double& amax, DArray work);

}  // namespace lapack
