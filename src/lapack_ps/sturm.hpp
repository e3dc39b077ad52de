// Sturm counts: how many pivots of a tridiagonal matrix minus x I are negative, and so how many of its
// eigenvalues lie below x. A pivot waits for the division before it, so each kernel takes many points at
// once. Every point has its own recurrence and gets the same count in every set and in any company.
#pragma once

#include "lapack_ps/table.hpp"

#define STURM_POINTS idx points, const double *x, idx *counts
#define STURM_KERNELS(K)                                                                                    \
  /* T with the squares e2 beside its diagonal. A pivot up to `zero` counts and becomes -pivmin or less. */ \
  K(count_guarded, void, idx n, CArray d, CArray e2, double pivmin, double zero, STURM_POINTS)              \
  /* The same where a zero pivot makes the next one infinite. */                                            \
  K(count_plain, void, idx n, CArray d, CArray e2, STURM_POINTS)                                            \
  /* L D L' with lld(i) = d(i) l(i)^2, factored from both ends towards the row `twist`. */                  \
  K(count_factored, void, idx n, CArray d, CArray lld, idx twist, STURM_POINTS)

LAPACK_TABLE(Sturm, sturm, STURM_KERNELS)
