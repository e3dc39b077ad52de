// Refinement and the expert drivers of positive definite systems.
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/condition/bounds.hpp"

namespace lapack {

Info dporfs(char uplo, idx n, idx nrhs, CMat a, CMat af, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DPORFS", {letter<Uplo>(uplo, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5),
                                        holds(af, n, 7), holds(b, n, 9), holds(x, n, 11)}))
    return bad;
  // Each call of the solver overwrites one column r with inv(A) r from the factor af, while the
  // unfactored a describes the system itself. Both must belong to the same matrix, scaled alike.
  const SymmetricSystem system{FullTriangle(as<Uplo>(uplo), NonUnit, n, a),
                               [&](DMat r) { dpotrs(uplo, n, 1, af, r); }};
  return bound_errors(system, nrhs, b, x, ferr, berr, work, iwork);
}

Info dpprfs(char uplo, idx n, idx nrhs, CArray ap, CArray afp, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DPPRFS", {letter<Uplo>(uplo, 1), size(n, 2), size(nrhs, 3), holds(b, n, 7), holds(x, n, 9)}))
    return bad;
  const SymmetricSystem system{PackedTriangle(as<Uplo>(uplo), NonUnit, n, ap),
                               [&](DMat r) { xdpptrs(uplo, n, 1, afp, r); }};
  return bound_errors(system, nrhs, b, x, ferr, berr, work, iwork);
}

Info dpbrfs(char uplo, idx n, idx kd, idx nrhs, CMat ab, CMat afb, CMat b, DMat x, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DPBRFS", {letter<Uplo>(uplo, 1), size(n, 2), size(kd, 3), size(nrhs, 4), holds_band(ab, {kd}, 6),
                     holds_band(afb, {kd}, 8), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  const SymmetricSystem system{BandTriangle(as<Uplo>(uplo), NonUnit, n, kd, ab),
                               [&](DMat r) { xdpbtrs(uplo, n, kd, 1, afb, r); }};
  return bound_errors(system, nrhs, b, x, ferr, berr, work, iwork);
}

// On return a and b may hold the scaled system instead of the one passed in, while x belongs to
// the unscaled one.
Info dposvx(char fact, char uplo, idx n, idx nrhs, DMat a, DMat af, char& equed, DArray s, DMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  // equed is an input for F alone. For N and E it is set before the checks, so whatever the caller
  // left there cannot be rejected.
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong_so_far(
          "DPOSVX", {letter(fact, "NEF", 1), letter<Uplo>(uplo, 2), size(n, 3), size(nrhs, 4), holds(a, n, 6),
                     holds(af, n, 8), letter(equed, "NY", 9)}))
    return bad;
  Scaling scaling{equed, "Y", s};
  if (Info bad = first_wrong("DPOSVX", {scaling.positive(n, 10), holds(b, n, 12), holds(x, n, 14)}))
    return bad;
  // A diagonal entry that is not positive makes dpoequ return its index. A then stays unscaled
  // with equed at N, and the failure is left for the factorization to report.
  if (double amax; is(fact, 'E') && dpoequ(n, a, s, scaling.condition, amax) == 0)
    dlaqsy(as<Uplo>(uplo), n, a, s, scaling.condition, amax, equed);
  // With S = diag(s) the scaled system is (S A S) Y = S B with X = S Y, so B is scaled here, once
  // equed is settled, and X at the end.
  scaling.apply(n, nrhs, b);
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        // The factorization overwrites its argument, and a is needed again for the norm and the
        // refinement.
        dlacpy(uplo, n, n, a, af);
        return ao_dpotrf(uplo, n, af);
      },
      [&] { dpocon(uplo, n, af, dlansy('1', uplo, n, a, work), rcond, work, iwork); },
      [&] {
        // dpotrs solves in place, so x must hold the right-hand sides by now.
        dpotrs(uplo, n, nrhs, af, x);
        // Refinement works with the scaled a, af and b, so it has to finish before x and ferr are
        // brought back to the unscaled unknowns.
        dporfs(uplo, n, nrhs, a, af, b, x, ferr, berr, work, iwork);
        scaling.restore(n, nrhs, x, ferr);
      });
}

Info dppsvx(char fact, char uplo, idx n, idx nrhs, DArray ap, DArray afp, char& equed, DArray s, DMat b,
            DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong_so_far("DPPSVX", {letter(fact, "NEF", 1), letter<Uplo>(uplo, 2), size(n, 3),
                                               size(nrhs, 4), letter(equed, "NY", 7)}))
    return bad;
  Scaling scaling{equed, "Y", s};
  if (Info bad = first_wrong("DPPSVX", {scaling.positive(n, 8), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  // The factors are computed for E alone; with F the s passed in has to survive, as it belongs to
  // the factor in afp.
  if (double amax; is(fact, 'E') && dppequ(uplo, n, ap, s, scaling.condition, amax) == 0)
    dlaqsp(as<Uplo>(uplo), n, ap, s, scaling.condition, amax, equed);
  scaling.apply(n, nrhs, b);
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        // A packed triangle is one run of n (n + 1) / 2 numbers, 10 for n = 4, whichever triangle
        // uplo names, so a plain vector copy serves.
        blas::xdcopy(n * (n + 1) / 2, ap, afp);
        return dpptrf(uplo, n, afp);
      },
      [&] { dppcon(uplo, n, afp, dlansp('1', uplo, n, ap, work), rcond, work, iwork); },
      [&] {
        dpptrs(uplo, n, nrhs, afp, x);
        dpprfs(uplo, n, nrhs, ap, afp, b, x, ferr, berr, work, iwork);
        scaling.restore(n, nrhs, x, ferr);
      });
}

Info dpbsvx(char fact, char uplo, idx n, idx kd, idx nrhs, DMat ab, DMat afb, char& equed, DArray s, DMat b,
            DMat x, double& rcond, DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong_so_far(
          "DPBSVX", {letter(fact, "NEF", 1), letter<Uplo>(uplo, 2), size(n, 3), size(kd, 4), size(nrhs, 5),
                     holds_band(ab, {kd}, 7), holds_band(afb, {kd}, 9), letter(equed, "NY", 10)}))
    return bad;
  Scaling scaling{equed, "Y", s};
  if (Info bad = first_wrong("DPBSVX", {scaling.positive(n, 11), holds(b, n, 13), holds(x, n, 15)}))
    return bad;
  if (double amax; is(fact, 'E') && dpbequ(uplo, n, kd, ab, s, scaling.condition, amax) == 0)
    dlaqsb(as<Uplo>(uplo), n, kd, ab, s, scaling.condition, amax, equed);
  scaling.apply(n, nrhs, b);
  // Both arrays are viewed as triangles because their columns may be spaced differently and have
  // places outside the matrix, which a plain copy would not tell apart.
  const auto triangle = [&](DMat array) {
    return WritableTriangle(band(as<Uplo>(uplo), NonUnit, n, kd, array));
  };
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        copy(triangle(ab), triangle(afb));
        return dpbtrf(uplo, n, kd, afb);
      },
      [&] { dpbcon(uplo, n, kd, afb, dlansb('1', uplo, n, kd, ab, work), rcond, work, iwork); },
      [&] {
        dpbtrs(uplo, n, kd, nrhs, afb, x);
        dpbrfs(uplo, n, kd, nrhs, ab, afb, b, x, ferr, berr, work, iwork);
        // berr needs no restoring: it is the largest ratio, row by row, of the residual to |A| |X|
        // + |B|, and s cancels in it.
        scaling.restore(n, nrhs, x, ferr);
      });
}

}  // namespace lapack
