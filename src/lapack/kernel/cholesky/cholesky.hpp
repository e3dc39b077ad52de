// Symmetric positive definite matrices in full, packed and band storage: A = U' U or A = L L', in the
// triangle that uplo names. A positive result of a factorization is the order of the first leading block that
// is not positive definite.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A := its factor. No argument is checked.
[[nodiscard]] Info dpotrf(char uplo, idx n, DMat a);
// For the drivers: the place where coprocessors may take a share.
[[nodiscard]] Info ao_dpotrf(char uplo, idx n, DMat a);
// The same with checks, on the calling thread, and without reports to the progress handler.
Info dpotf2(char uplo, idx n, DMat a);
// dpotrf without a team of its own; true when the progress handler stopped it. That hears of `thread`, and of
// the columns as if `offset` more stood to their left.
[[nodiscard]] bool xdpotrf(char uplo, idx n, DMat a, idx& info);
[[nodiscard]] bool dpotrf_local(char uplo, idx n, DMat a, idx& info, std::int32_t thread, idx offset);

// In packed storage; xdpptrf has no team of its own.
[[nodiscard]] Info dpptrf(char uplo, idx n, DArray ap);
[[nodiscard]] Info xdpptrf(char uplo, idx n, DArray ap);
// With kd diagonals on each side, in band storage; dpbtf2 goes column by column and makes no reports.
[[nodiscard]] Info dpbtrf(char uplo, idx n, idx kd, DMat ab);
Info dpbtf2(char uplo, idx n, idx kd, DMat ab);
// A = S' S, where S has the band of A and is upper triangular in its first split_point() rows, lower
// triangular in the others. A positive result tells the pivot that was not positive.
Info dpbstf(char uplo, idx n, idx kd, DMat ab);
constexpr idx split_point(idx n, idx kd) { return min(n, (n + kd) / 2); }

// P' A P = U' U or L L' for a semidefinite A, where column k of A P is column piv(k) of A. It ends, with the
// result 1, when no pivot is left above tol; a negative tol stands for n eps times the first pivot. work
// holds 2 n numbers. dpstf2 goes column by column.
Info dpstrf(char uplo, idx n, DMat a, Array<idx> piv, idx& rank, double tol, DArray work);
Info dpstf2(char uplo, idx n, DMat a, Array<idx> piv, idx& rank, double tol, DArray work);

// B := X with A X = B, from the factor. A zero on its diagonal is not looked for. The twins have no team of
// their own, and dpbts2 takes one column of B at a time.
Info dpotrs(char uplo, idx n, idx nrhs, CMat a, DMat b);
Info dpptrs(char uplo, idx n, idx nrhs, CArray ap, DMat b);
Info xdpptrs(char uplo, idx n, idx nrhs, CArray ap, DMat b);
Info dpbtrs(char uplo, idx n, idx kd, idx nrhs, CMat ab, DMat b);
Info xdpbtrs(char uplo, idx n, idx kd, idx nrhs, CMat ab, DMat b);
Info dpbts2(char uplo, idx n, idx kd, idx nrhs, CMat ab, DMat b);
// The factor := inv(A); a positive result tells the first zero on its diagonal.
Info dpotri(char uplo, idx n, DMat a);
Info dpptri(char uplo, idx n, DArray ap);
// Factor A and solve; B is left alone when that fails.
Info dposv(char uplo, idx n, idx nrhs, DMat a, DMat b);
Info dppsv(char uplo, idx n, idx nrhs, DArray ap, DMat b);
Info dpbsv(char uplo, idx n, idx kd, idx nrhs, DMat ab, DMat b);

// Estimates of rcond = 1 / (|A| |inv(A)|) in the 1-norm, from the factor and |A|; work holds 3 n numbers.
Info dpocon(char uplo, idx n, CMat a, double anorm, double& rcond, DArray work, Array<idx> iwork);
Info dppcon(char uplo, idx n, CArray ap, double anorm, double& rcond, DArray work, Array<idx> iwork);
Info dpbcon(char uplo, idx n, idx kd, CMat ab, double anorm, double& rcond, DArray work, Array<idx> iwork);

// Improve X and bound its errors as dgerfs does, from A and its factor.
Info dporfs(char uplo, idx n, idx nrhs, CMat a, CMat af, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork);
Info dpprfs(char uplo, idx n, idx nrhs, CArray ap, CArray afp, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork);
Info dpbrfs(char uplo, idx n, idx kd, idx nrhs, CMat ab, CMat afb, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork);

// Factors s that give diag(s) A diag(s) ones on its diagonal; those of dpoequb are powers of two. scond is
// the smallest divided by the largest, amax the largest entry of A. A positive result tells the first entry
// on the diagonal that is not positive.
Info dpoequ(idx n, CMat a, DArray s, double& scond, double& amax);
Info dpoequb(idx n, CMat a, DArray s, double& scond, double& amax);
Info dppequ(char uplo, idx n, CArray ap, DArray s, double& scond, double& amax);
Info dpbequ(char uplo, idx n, idx kd, CMat ab, DArray s, double& scond, double& amax);
// Scale a symmetric A where that is worth it; equed tells whether (Y) or not (N).
void dlaqsy(Uplo uplo, idx n, DMat a, CArray s, double scond, double amax, char& equed);
void dlaqsp(Uplo uplo, idx n, DArray ap, CArray s, double scond, double amax, char& equed);
void dlaqsb(Uplo uplo, idx n, idx kd, DMat ab, CArray s, double scond, double amax, char& equed);

// All of this in one call, as dgesvx does it; work holds 3 n numbers.
Info dposvx(char fact, char uplo, idx n, idx nrhs, DMat a, DMat af, char& equed, DArray s, DMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);
Info dppsvx(char fact, char uplo, idx n, idx nrhs, DArray ap, DArray afp, char& equed, DArray s, DMat b,
            DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);
Info dpbsvx(char fact, char uplo, idx n, idx kd, idx nrhs, DMat ab, DMat afb, char& equed, DArray s, DMat b,
            DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork);

}  // namespace lapack
