/*
 * Solves op(A) X = B in place from the LU factors and interchanges of A. One lambda holds the
 * order of the steps; a single column or a large system runs it once over all of B, while a small
 * one with several columns deals them out and runs it on each share.
 */
#include "base/letters.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/triangular/substitution.hpp"

namespace lapack {

Info dgetrs(char trans, idx n, idx nrhs, CMat a, Array<const idx> ipiv, DMat b) {
  if (Info bad = first_wrong(
          "DGETRS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5), holds(b, n, 8)}))
    return bad;
  if (n == 0 || nrhs == 0) return 0;
  const auto solve = [&](Worker worker, idx nrhs, DMat b) {
    // A worker that is alone takes xdlaswp, which starts no team of its own as dlaswp may.
    const auto interchange = worker.alone ? xdlaswp : dlaswp;
    const auto substitute = [&](Uplo uplo, Op op, Diag diag) {
      if (nrhs == 1) blas::dtrsv(uplo, op, diag, n, a, b.down(1, 1));
      else worker.trsm(Left, uplo, op, diag, n, nrhs, 1, a, b);
    };
    if (is(trans, 'N')) {
      interchange(nrhs, b, 1, n, ipiv, 1);
      substitute(Lower, NoTrans, Unit);
      substitute(Upper, NoTrans, NonUnit);
    } else {
      // The transpose reverses the order: U first, then L, and the interchanges last and
      // backwards, hence -1.
      substitute(Upper, Trans, NonUnit);
      substitute(Lower, Trans, Unit);
      interchange(nrhs, b, 1, n, ipiv, -1);
    }
  };
  const double multiplications = double(n) * double(n) * double(nrhs);
  if (nrhs == 1 || multiplications > least_for_a_team) {
    solve(Worker{}, nrhs, b);
    return 0;
  }
  // A small solve goes through all steps in one round. Each part has 5 microseconds of work.
  const idx parts = min(serv::get_max_threads(), idx(multiplications / 1e5));
  const auto own = [&](idx nrhs, DMat b) { solve(Worker{.alone = true}, nrhs, b); };
  const idx seamless = seamless_unit(n, nrhs);
  const idx unit = nrhs < 8 ? seamless : 8;  // so many take hardly longer than one
  deal_right_sides(parts, work_of_solve(n, n, nrhs), nrhs, b, own, unit, seamless > 1);
  return 0;
}

}  // namespace lapack
