#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/condition/condition.hpp"
#include "lapack/kernel/condition/refinement.hpp"
#include "lapack/kernel/lu/equilibration.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {
namespace {

constexpr double smallest = dlamch('S'), largest = 1 / smallest;

// The scale factors of rows or columns, where there are any.
struct Scaling {
  bool used;
  CArray factors;
  double condition = 1;

  // Whether the factors are positive; finds the smallest divided by the largest.
  bool examine(idx n) {
    double least = largest, most = 0;
    for (idx i = 1; i <= n && used; ++i) {
      least = min(least, factors(i));
      most = max(most, factors(i));
    }
    if (used && n > 0) condition = max(least, smallest) / min(most, largest);
    return least > 0;
  }
  void apply(idx n, idx columns, DMat b) const {
    for (idx j = 1; j <= columns && used; ++j)
      for (idx i = 1; i <= n; ++i) b(i, j) *= factors(i);
  }
};

// How much smaller the largest entry of U is than that of A, in the first n columns.
double pivot_growth(idx rows, idx n, CMat a, CMat af, DArray work) {
  const double u = dlantr('M', 'U', 'N', n, n, af, work);
  return u == 0 ? 1 : dlange('M', rows, n, a, work) / u;
}

}  // namespace

Info dgesvx(char fact, char trans, idx n, idx nrhs, DMat a, DMat af, Array<idx> ipiv, char& equed, DArray r,
            DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr, DArray work,
            Array<idx> iwork) {
  const bool factored = is(fact, 'F');
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong("DGESVX", {letter(fact, "NEF", 1),
                                        letter<Op>(trans, 2),
                                        size(n, 3),
                                        size(nrhs, 4),
                                        holds(a, n, 6),
                                        holds(af, n, 8),
                                        {factored && !is_any(equed, "NRCB"), 10}}))
    return bad;
  Scaling rows{factored && is_any(equed, "RB"), r}, columns{factored && is_any(equed, "CB"), c};
  if (Info bad = first_wrong(
          "DGESVX", {{!rows.examine(n), 11}, {!columns.examine(n), 12}, holds(b, n, 14), holds(x, n, 16)}))
    return bad;

  if (is(fact, 'E')) {
    double amax;
    if (dgeequ(n, n, a, r, c, rows.condition, columns.condition, amax) == 0)
      dlaqge(n, n, a, r, c, rows.condition, columns.condition, amax, equed);
    rows.used = is_any(equed, "RB");
    columns.used = is_any(equed, "CB");
  }
  const bool plain = is(trans, 'N');
  (plain ? rows : columns).apply(n, nrhs, b);

  if (!factored) {
    dlacpy('F', n, n, a, af);
    const idx info = ao_dgetrf(n, n, af, ipiv);
    if (info < 0) return info;
    if (info > 0) {
      work(1) = pivot_growth(n, info, a, af, work);
      rcond = 0;
      return info;
    }
  }
  const char norm = plain ? '1' : 'I';
  const double growth = pivot_growth(n, n, a, af, work);
  dgecon(norm, n, af, dlange(norm, n, n, a, work), rcond, work, iwork);
  dlacpy('F', n, nrhs, b, x);
  dgetrs(trans, n, nrhs, af, ipiv, x);
  dgerfs(trans, n, nrhs, a, af, ipiv, b, x, ferr, berr, work, iwork);

  const Scaling& solution = plain ? columns : rows;
  solution.apply(n, nrhs, x);
  if (solution.used)
    for (idx j = 1; j <= nrhs; ++j) ferr(j) /= solution.condition;
  if (n > 0) work(1) = growth;
  return rcond < dlamch('E') ? n + 1 : 0;
}

}  // namespace lapack
