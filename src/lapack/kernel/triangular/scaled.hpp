// Solutions with triangular matrices that never overflow: x becomes the solution of op(A) x = scale * b. The
// scale is at most 1 unless a column sum is beyond 2^970. Of a singular matrix it is 0, and x a solution of
// op(A) x = 0.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack/kernel/triangular/storage.hpp"

namespace lapack {

// cnorm(j) is the sum of the magnitudes beside the diagonal in column j: given by the caller when normin is
// Y, computed when it is N.
Info dlatrs(char uplo, char trans, char diag, char normin, idx n, CMat a, DArray x, double& scale,
            DArray cnorm);
Info dlatps(char uplo, char trans, char diag, char normin, idx n, CArray ap, DArray x, double& scale,
            DArray cnorm);
Info dlatbs(char uplo, char trans, char diag, char normin, idx n, idx kd, CMat ab, DArray x, double& scale,
            DArray cnorm);

void sum_columns(const Triangle& a, DArray cnorm);
bool may_overflow(const Triangle& a, Op op, CArray x, CArray cnorm);
double solve_carefully(const Triangle& a, Op op, DArray x, DArray cnorm);

// dlatrs for any storage, without checks and with cnorm given; returns the scale.
template <class Storage>
double solve_scaled(const Storage& a, Op op, DArray x, DArray cnorm) {
  if (may_overflow(a, op, x, cnorm)) return solve_carefully(a, op, x, cnorm);
  a.solve(op, x);
  return 1;
}

}  // namespace lapack
