// Levels 1 and 2 on a team of `parts`, whether that pays or not: the drivers decide.
#pragma once

#include "base/team.hpp"
#include "base/views.hpp"

namespace blas {

double ddot_omp(idx parts, idx n, CVec x, CVec y);
double dsdot_omp(idx parts, idx n, Vec<const float> x, Vec<const float> y);
void daxpy_omp(idx parts, idx n, double alpha, CVec x, DVec y);
void dscal_omp(idx parts, idx n, double alpha, DVec x);
void dcopy_omp(idx parts, idx n, CVec x, DVec y);
void dswap_omp(idx parts, idx n, DVec x, DVec y);
void drot_omp(idx parts, idx n, DVec x, DVec y, double c, double s);

// Level 2 in a reproducibility mode, where the cuts are promised, and which calls have any.
void dgemv_omp(idx parts, Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dsymv_omp(idx parts, Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dsyr_omp(idx parts, Uplo uplo, idx n, double alpha, CVec x, DMat a);
void dsyr2_omp(idx parts, Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a);
void dtrmv_omp(idx parts, Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x);
namespace promised {
void dgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y);
void dsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a);
void dsyr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a);
void dtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x);
}  // namespace promised

inline constexpr idx line = 8;  // doubles in a cache line

// Elements from .. from+n-1 (counted from 0) of a vector of `length`, again as a BLAS vector.
template <class T>
Vec<T> part_of(Vec<T> v, idx length, Span s) {
  return {v.p + (v.inc >= 0 ? s.from : s.from + s.n - length) * v.inc, v.inc};
}

// value + the `count` partial results, in a promised order that depends on their number alone.
double combine(double value, idx count, CVec partial);

}  // namespace blas
