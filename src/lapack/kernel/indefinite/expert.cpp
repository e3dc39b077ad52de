// The condition, the refinement and the expert drivers of symmetric indefinite systems.
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/indefinite/indefinite.hpp"
#include "lapack/kernel/indefinite/pivots.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

// invert(x) makes x := inv(A) x for a matrix of one column.
template <class Invert>
double estimate(const Triangle& factor, Array<const idx> ipiv, double anorm, DArray work, Array<idx> iwork,
                Invert invert) {
  const idx n = factor.n;
  if (Pivots{factor.uplo, n, ipiv}.first_zero(factor)) return 0;
  return reciprocal_condition('1', n, anorm, work, iwork, [&](Op, DArray x) {
    invert(DMat{x.p, n});
    return scale_if_finite(n, x);
  });
}

}  // namespace

Info dsycon(char uplo, idx n, CMat a, Array<const idx> ipiv, double anorm, double& rcond, DArray work,
            Array<idx> iwork) {
  if (Info bad = first_wrong("DSYCON", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4), {anorm < 0, 6}}))
    return bad;
  rcond = estimate(full(as<Uplo>(uplo), NonUnit, n, a), ipiv, anorm, work, iwork,
                   [&](DMat x) { dsyts2(uplo, n, 1, a, ipiv, x); });
  return 0;
}

Info dspcon(char uplo, idx n, CArray ap, Array<const idx> ipiv, double anorm, double& rcond, DArray work,
            Array<idx> iwork) {
  if (Info bad = first_wrong("DSPCON", {letter<Uplo>(uplo, 1), size(n, 2), {anorm < 0, 5}})) return bad;
  rcond = estimate(packed(as<Uplo>(uplo), NonUnit, n, ap), ipiv, anorm, work, iwork,
                   [&](DMat x) { dspts2(uplo, n, 1, ap, ipiv, x); });
  return 0;
}

Info dsyrfs(char uplo, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DSYRFS", {letter<Uplo>(uplo, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5),
                                        holds(af, n, 7), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  const SymmetricSystem system{FullTriangle(as<Uplo>(uplo), NonUnit, n, a),
                               [&](DMat r) { dsyts2(uplo, n, 1, af, ipiv, r); }};
  return bound_errors(system, nrhs, b, x, ferr, berr, work, iwork);
}

Info dsprfs(char uplo, idx n, idx nrhs, CArray ap, CArray afp, Array<const idx> ipiv, CMat b, DMat x,
            DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DSPRFS", {letter<Uplo>(uplo, 1), size(n, 2), size(nrhs, 3), holds(b, n, 8), holds(x, n, 10)}))
    return bad;
  const SymmetricSystem system{PackedTriangle(as<Uplo>(uplo), NonUnit, n, ap),
                               [&](DMat r) { dspts2(uplo, n, 1, afp, ipiv, r); }};
  return bound_errors(system, nrhs, b, x, ferr, berr, work, iwork);
}

Info dsysvx(char fact, char uplo, idx n, idx nrhs, CMat a, DMat af, Array<idx> ipiv, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, idx lwork, Array<idx> iwork) {
  const idx least = max(3 * n, 1);
  if (Info bad = first_wrong(
          "DSYSVX", {letter(fact, "NF", 1), letter<Uplo>(uplo, 2), size(n, 3), size(nrhs, 4), holds(a, n, 6),
                     holds(af, n, 8), holds(b, n, 11), holds(x, n, 13), enough(lwork, least, 18)}))
    return bad;
  const double best = double(is(fact, 'N') ? max(least, n * ilaenv(BlockSize, "DSYTRF", uplo, n)) : least);
  work(1) = best;
  if (lwork == -1) return 0;
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        dlacpy(uplo, n, n, a, af);
        return dsytrf(uplo, n, af, ipiv, work, lwork);
      },
      [&] { dsycon(uplo, n, af, ipiv, dlansy('I', uplo, n, a, work), rcond, work, iwork); },
      [&] {
        dsytrs(uplo, n, nrhs, af, ipiv, x);
        dsyrfs(uplo, n, nrhs, a, af, ipiv, b, x, ferr, berr, work, iwork);
        work(1) = best;
      });
}

Info dspsvx(char fact, char uplo, idx n, idx nrhs, CArray ap, DArray afp, Array<idx> ipiv, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DSPSVX", {letter(fact, "NF", 1), letter<Uplo>(uplo, 2), size(n, 3),
                                        size(nrhs, 4), holds(b, n, 9), holds(x, n, 11)}))
    return bad;
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        blas::xdcopy(n * (n + 1) / 2, ap, afp);
        return dsptrf(uplo, n, afp, ipiv);
      },
      [&] { dspcon(uplo, n, afp, ipiv, dlansp('I', uplo, n, ap, work), rcond, work, iwork); },
      [&] {
        dsptrs(uplo, n, nrhs, afp, ipiv, x);
        dsprfs(uplo, n, nrhs, ap, afp, ipiv, b, x, ferr, berr, work, iwork);
      });
}

}  // namespace lapack
