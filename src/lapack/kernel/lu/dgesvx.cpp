/*
 * Solves op(A) X = B with optional scaling of A, a condition estimate, refinement and error
 * bounds. The three lambdas given to Expert factor a copy of A in af, estimate rcond from those
 * factors, and solve and refine in x. x is scaled back at the end, while a and b keep their
 * scaling.
 */
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/condition/condition.hpp"
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/lu/equilibration.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {
namespace {

// How much smaller the largest entry of U is than that of A, in the first n columns.
double pivot_growth(idx rows, idx n, CMat a, CMat af, DArray work) {
  const double u = dlantr('M', 'U', 'N', n, n, af, work);
  // A zero U gives 1 here, which avoids the division by zero.
  return u == 0 ? 1 : dlange('M', rows, n, a, work) / u;
}

}  // namespace

Info dgesvx(char fact, char trans, idx n, idx nrhs, DMat a, DMat af, Array<idx> ipiv, char& equed, DArray r,
            DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr, DArray work,
            Array<idx> iwork) {
  // For N and E equed is only an output, so the caller's value is replaced before it is checked.
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong_so_far(
          "DGESVX", {letter(fact, "NEF", 1), letter<Op>(trans, 2), size(n, 3), size(nrhs, 4), holds(a, n, 6),
                     holds(af, n, 8), letter(equed, "NRCB", 10)}))
    return bad;
  Scaling rows{equed, "RB", r}, columns{equed, "CB", c};
  if (Info bad = first_wrong(
          "DGESVX", {rows.positive(n, 11), columns.positive(n, 12), holds(b, n, 14), holds(x, n, 16)}))
    return bad;
  // A row or column of zeros makes dgeequ return a positive number; dlaqge is then skipped and
  // equed stays N.
  if (double amax; is(fact, 'E') && dgeequ(n, n, a, r, c, rows.condition, columns.condition, amax) == 0)
    dlaqge(n, n, a, r, c, rows.condition, columns.condition, amax, equed);

  const bool plain = is(trans, 'N');
  const char norm = plain ? '1' : 'I';
  (plain ? rows : columns).apply(n, nrhs, b);
  const Info info = Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        dlacpy('F', n, n, a, af);
        return ao_dgetrf(n, n, af, ipiv);
      },
      [&] { dgecon(norm, n, af, dlange(norm, n, n, a, work), rcond, work, iwork); },
      [&] {
        dgetrs(trans, n, nrhs, af, ipiv, x);
        dgerfs(trans, n, nrhs, a, af, ipiv, b, x, ferr, berr, work, iwork);
        (plain ? columns : rows).restore(n, nrhs, x, ferr);
      });
  // Written last, because the steps above use work as scratch space.
  if (info >= 0 && n > 0) work(1) = pivot_growth(n, sound_columns(info, n), a, af, work);
  return info;
}

}  // namespace lapack
