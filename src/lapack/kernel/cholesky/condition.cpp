/*
 * Turns a Cholesky factor into an estimate of the reciprocal condition number. The entry points
 * for full, packed and band storage check their arguments and wrap the factor as a triangle; one
 * template then serves all three, applying inv(A) through two triangular solves.
 */
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/condition/estimate.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

namespace lapack {
namespace {

template <class Storage>
double estimate(const Storage& factor, double anorm, DArray work, Array<idx> iwork) {
  // The estimator is handed work from its start, so the column norms take the last n of its 3 n
  // numbers.
  const DArray cnorm = work.from(2 * factor.n + 1);
  sum_columns(factor, cnorm);
  const Op first = factor.uplo == Upper ? Trans : NoTrans;
  // inv(A) is inv(U) inv(U') or inv(L') inv(L), hence the order of the solves. A is symmetric, so
  // the Op asked for makes no difference.
  return reciprocal_condition('1', factor.n, anorm, work, iwork, [&](Op, DArray x) {
    const double scale = solve_scaled(factor, first, x, cnorm);
    return scale * solve_scaled(factor, other(first), x, cnorm);
  });
}

}  // namespace

Info dpocon(char uplo, idx n, CMat a, double anorm, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DPOCON", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4), {anorm < 0, 5}}))
    return bad;
  rcond = estimate(FullTriangle(as<Uplo>(uplo), NonUnit, n, a), anorm, work, iwork);
  return 0;
}

Info dppcon(char uplo, idx n, CArray ap, double anorm, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DPPCON", {letter<Uplo>(uplo, 1), size(n, 2), {anorm < 0, 4}})) return bad;
  rcond = estimate(PackedTriangle(as<Uplo>(uplo), NonUnit, n, ap), anorm, work, iwork);
  return 0;
}

Info dpbcon(char uplo, idx n, idx kd, CMat ab, double anorm, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DPBCON",
          {letter<Uplo>(uplo, 1), size(n, 2), size(kd, 3), holds_band(ab, {kd}, 5), {anorm < 0, 6}}))
    return bad;
  rcond = estimate(BandTriangle(as<Uplo>(uplo), NonUnit, n, kd, ab), anorm, work, iwork);
  return 0;
}

}  // namespace lapack
