// The norm of a matrix that is known only by what it does to a vector.
#pragma once

#include <cmath>
#include <limits>

#include "base/letters.hpp"
#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// One step of the estimate of |M| in the 1-norm. Begins with kase = 0; while it answers 1 or 2 the caller
// replaces x by M x or by M' x and calls again. At the end v = M w with |v| = est |w|, as large as was found.
void dlacn2(idx n, DArray v, DArray x, Array<idx> isgn, double& est, idx& kase, Array<idx> isave);
// The same, with one estimate at a time in each thread.
void dlacon(idx n, DArray v, DArray x, Array<idx> isgn, double& est, idx& kase);

// x := x / a, without forming a reciprocal that would overflow.
void drscl(idx n, double a, DVec x);

// The whole estimate. apply(op) makes x := op(M) x and tells whether that was possible; a matrix that takes
// vectors beyond all numbers has an infinite norm.
template <class Apply>
double estimate_norm(idx n, DArray v, DArray x, Array<idx> isgn, Apply apply) {
  double norm = 0;
  idx request = 0, state[3];
  for (;;) {
    dlacn2(n, v, x, isgn, norm, request, state);
    if (request == 0) return norm;
    if (!apply(request == 1 ? NoTrans : Trans)) return std::numeric_limits<double>::infinity();
  }
}

// The norm of inv(A), 1 or O for column sums and I for row sums. solve(op, x) makes x := scale inv(op(A)) x
// and returns the scale. x is the beginning of `work`, and v follows it.
template <class Solve>
double inverse_norm(char norm, idx n, double smallest, DArray work, Array<idx> iwork, Solve solve) {
  return estimate_norm(n, work.from(n + 1), work, iwork, [&](Op op) {
    const double scale = solve(is(norm, 'I') ? other(op) : op, work);
    if (scale == 1) return true;
    if (scale == 0 || largest_magnitude(n, work) * smallest > scale) return false;
    drscl(n, scale, work);
    return true;
  });
}

// For a solve that does not scale: 1 while x is finite, else 0, which makes the norm infinite. The estimate
// itself would pass over a NaN.
inline double scale_if_finite(idx n, CArray x) {
  for (idx i = 1; i <= n; ++i)
    if (!std::isfinite(x(i))) return 0;
  return 1;
}

// 1 / (|A| |inv(A)|), with such a solve.
template <class Solve>
double reciprocal_condition(char norm, idx n, double anorm, DArray work, Array<idx> iwork, Solve solve) {
  if (n == 0 || anorm == 0) return n == 0;
  const double inverse = inverse_norm(norm, n, safe_minimum, work, iwork, solve);
  return inverse == 0 ? 0 : 1 / inverse / anorm;
}

}  // namespace lapack
