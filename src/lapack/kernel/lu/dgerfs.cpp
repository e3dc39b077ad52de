#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {
namespace {

struct General {
  Op op;
  idx n;
  CMat a, af;
  Array<const idx> ipiv;
  idx nonzeros = n + 1;

  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, b, r);
    blas::xdgemv(op, n, n, -1, a, x, 1, r);
  }
  void magnitudes(CArray x, DArray w) const {
    for (idx j = 1; j <= n; ++j) add_magnitudes(op, j, {&a(1, j), 1, n}, x, w);
  }
  void solve(Op op, DArray r) const { dgetrs(op, n, 1, af, ipiv, {r.p, n}); }
};

}  // namespace

Info dgerfs(char trans, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGERFS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5),
                                        holds(af, n, 7), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  bound_errors(General{as<Op>(trans), n, a, af, ipiv}, nrhs, b, x, ferr, berr, work, iwork);
  return 0;
}

}  // namespace lapack
