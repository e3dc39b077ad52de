#include "base/letters.hpp"
#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {

Info dgetrs(char trans, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b) {
  if (Info bad = first_wrong(
          "DGETRS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5), holds(b, n, 8)}))
    return bad;
  if (n == 0 || nrhs == 0) return 0;
  const auto solve = [&](Uplo uplo, Op op, Diag diag) {
    if (nrhs == 1) blas::dtrsv(uplo, op, diag, n, a, b.down(1, 1));
    else eager_worker.trsm(Left, uplo, op, diag, n, nrhs, 1, a, b);
  };
  if (is(trans, 'N')) {
    dlaswp(nrhs, b, 1, n, ipiv);
    solve(Lower, NoTrans, Unit);
    solve(Upper, NoTrans, NonUnit);
  } else {
    solve(Upper, Trans, NonUnit);
    solve(Lower, Trans, Unit);
    dlaswp(nrhs, b, 1, n, ipiv, -1);
  }
  return 0;
}

}  // namespace lapack
