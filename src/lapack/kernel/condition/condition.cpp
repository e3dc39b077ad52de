#include "lapack/kernel/condition/condition.hpp"

#include <cmath>

#include "lapack/base/machine.hpp"
#include "lapack/kernel/condition/estimate.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

namespace lapack {
namespace {

template <class Storage>
double reciprocal_condition(const Storage& a, char norm, DArray work, Array<idx> iwork) {
  if (a.n == 0) return 1;
  const double anorm = a.norm(norm, work);
  if (!(anorm > 0)) return 0;
  const DArray cnorm = work.from(2 * a.n + 1);
  sum_columns(a, cnorm);
  const double inverse = inverse_norm(norm, a.n, safe_minimum * double(a.n), work, iwork,
                                      [&](Op op, DArray x) { return solve_scaled(a, op, x, cnorm); });
  // The reciprocal of a subnormal norm may be infinite too.
  return inverse == 0 || std::isinf(inverse) ? 0 : 1 / anorm / inverse;
}

}  // namespace

Info dgecon(char norm, idx n, CMat a, double anorm, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGECON", {letter(norm, "1OI", 1), size(n, 2), holds(a, n, 4), {anorm < 0, 5}}))
    return bad;
  const FullTriangle l(Lower, Unit, n, a), u(Upper, NonUnit, n, a);
  const DArray lnorm = work.from(2 * n + 1), unorm = work.from(3 * n + 1);
  sum_columns(l, lnorm);
  sum_columns(u, unorm);
  rcond = reciprocal_condition(norm, n, anorm, work, iwork, [&](Op op, DArray x) {
    if (op == NoTrans) {
      const double scale = solve_scaled(l, op, x, lnorm);
      return scale * solve_scaled(u, op, x, unorm);
    }
    const double scale = solve_scaled(u, op, x, unorm);
    return scale * solve_scaled(l, op, x, lnorm);
  });
  return 0;
}

Info dtrcon(char norm, char uplo, char diag, idx n, CMat a, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DTRCON", {letter(norm, "1OI", 1), letter<Uplo>(uplo, 2), letter<Diag>(diag, 3),
                                        size(n, 4), holds(a, n, 6)}))
    return bad;
  rcond = reciprocal_condition(FullTriangle(as<Uplo>(uplo), as<Diag>(diag), n, a), norm, work, iwork);
  return 0;
}

Info dtpcon(char norm, char uplo, char diag, idx n, CArray ap, double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DTPCON", {letter(norm, "1OI", 1), letter<Uplo>(uplo, 2), letter<Diag>(diag, 3), size(n, 4)}))
    return bad;
  rcond = reciprocal_condition(PackedTriangle(as<Uplo>(uplo), as<Diag>(diag), n, ap), norm, work, iwork);
  return 0;
}

Info dtbcon(char norm, char uplo, char diag, idx n, idx kd, CMat ab, double& rcond, DArray work,
            Array<idx> iwork) {
  if (Info bad = first_wrong("DTBCON", {letter(norm, "1OI", 1), letter<Uplo>(uplo, 2), letter<Diag>(diag, 3),
                                        size(n, 4), size(kd, 5), holds_band(ab, {kd}, 7)}))
    return bad;
  rcond = reciprocal_condition(BandTriangle(as<Uplo>(uplo), as<Diag>(diag), n, kd, ab), norm, work, iwork);
  return 0;
}

}  // namespace lapack
