// What the general and the positive definite tridiagonal systems share.
#pragma once

#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/triangular/substitution.hpp"
#include "lapack/kernel/tridiagonal/tridiagonal.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {

// The columns that a kernel gets at once decide whether it divides or multiplies. So in a reproducibility
// mode the tuning says how they are cut. It takes those of small systems one by one, four times as long.
template <class Kernel>
Info solve_in_tuned_groups(const char* name, idx parts, idx n, idx nrhs, DMat b, Kernel kernel) {
  if (n == 0) return 0;
  const bool shared = nrhs > 1 && nrhs >= ilaenv(Crossover, name, ' ', n, nrhs);
  deal_right_sides(shared ? parts : 1, work_of_solve(n, 2, nrhs), nrhs, b, [&](idx own, DMat part) {
    const idx nb = serv::reproducible() ? max(ilaenv(BlockSize, name, ' ', n, own), 1) : own;
    for (const Span group : Steps{{0, own}, nb}) kernel(group.n, part.from(1, group.from + 1));
  });
  return 0;
}

// For the refinement; invert(op, r) makes r := inv(op(A)) r for a matrix of one column.
template <class Invert>
struct TridiagonalSystem {
  Op op;
  idx n;
  CArray dl, d, du;
  Invert invert;
  idx nonzeros = 4;

  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, b, r);
    dlagtm(op, n, 1, -1, dl, d, du, {x.p, n}, 1, {r.p, n});
  }
  void magnitudes(CArray x, DArray w) const {
    const CArray left = op == NoTrans ? dl : du, right = op == NoTrans ? du : dl;
    for (idx i = 1; i <= n; ++i) {
      if (i > 1) w(i) += std::abs(left(i - 1) * x(i - 1));
      w(i) += std::abs(d(i) * x(i));
      if (i < n) w(i) += std::abs(right(i) * x(i + 1));
    }
  }
  void solve(Op op, DArray r) const { invert(op, DMat{r.p, n}); }
};
template <class Invert>
TridiagonalSystem(Op, idx, CArray, CArray, CArray, Invert) -> TridiagonalSystem<Invert>;

}  // namespace lapack
