// The condition, the refinement and the expert driver of band systems.
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/band/band.hpp"
#include "lapack/kernel/band/factors.hpp"
#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/lu/equilibration.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

namespace lapack {
namespace {

struct BandSystem {
  Op op;
  idx n, kl, ku;
  CMat ab;
  BandFactors factors;
  idx nonzeros = min(kl + ku + 2, n + 1);

  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, b, r);
    blas::dgbmv(op, n, n, kl, ku, -1, ab, x, 1, r);
  }
  void magnitudes(CArray x, DArray w) const {
    for (idx j = 1; j <= n; ++j) add_magnitudes(op, j, general_band(n, n, kl, ku, ab).column(j), x, w);
  }
  void solve(Op op, DArray r) const { factors.solve(op, 1, {r.p, n}); }
};

Info copy_and_factor(const Banded<double>& a, DMat afb, Array<idx> ipiv) {
  const DMat af = as_full(afb, a.kl + a.ku);
  for (idx j = 1; j <= a.n; ++j) {
    const Column column = a.column(j);
    blas::xdcopy(column.n, {column.p}, af.down(column.row, j));
  }
  return dgbtrf(a.n, a.n, a.kl, a.ku, afb, ipiv);
}

// How much smaller the largest entry of U is than that of A, in the first n columns.
double pivot_growth(const Banded<double>& a, idx n, CMat afb, DArray work) {
  Largest largest;
  for (idx j = 1; j <= n; ++j) a.each_in_column(j, [&](idx, double x) { largest.take(std::abs(x)); });
  const double u = dlantb('M', 'U', 'N', n, a.kl + a.ku, afb, work);
  return u == 0 ? 1 : largest.value / u;
}

}  // namespace

Info dgbcon(char norm, idx n, idx kl, idx ku, CMat ab, Array<const idx> ipiv, double anorm, double& rcond,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGBCON", {letter(norm, "1OI", 1),
                                        size(n, 2),
                                        size(kl, 3),
                                        size(ku, 4),
                                        holds_band(ab, {kl, kl, ku}, 6),
                                        {anorm < 0, 8}}))
    return bad;
  const BandFactors factors(n, kl, ku, ab, ipiv);
  const DArray cnorm = work.from(2 * n + 1);
  sum_columns(factors.u, cnorm);
  rcond = reciprocal_condition(norm, n, anorm, work, iwork, [&](Op op, DArray x) {
    const double scale = op == Trans ? solve_scaled(factors.u, op, x, cnorm) : 1;
    factors.solve_lower(op, 1, {x.p, n});
    if (scale_if_finite(n, x) == 0) return 0.0;
    return op == Trans ? scale : solve_scaled(factors.u, op, x, cnorm);
  });
  return 0;
}

Info dgbrfs(char trans, idx n, idx kl, idx ku, idx nrhs, CMat ab, CMat afb, Array<const idx> ipiv, CMat b,
            DMat x, DArray ferr, DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGBRFS", {letter<Op>(trans, 1), size(n, 2), size(kl, 3), size(ku, 4),
                                        size(nrhs, 5), holds_band(ab, {kl, ku}, 7),
                                        holds_band(afb, {kl, kl, ku}, 9), holds(b, n, 12), holds(x, n, 14)}))
    return bad;
  return bound_errors(BandSystem{as<Op>(trans), n, kl, ku, ab, {n, kl, ku, afb, ipiv}}, nrhs, b, x, ferr,
                      berr, work, iwork);
}

Info dgbsvx(char fact, char trans, idx n, idx kl, idx ku, idx nrhs, DMat ab, DMat afb, Array<idx> ipiv,
            char& equed, DArray r, DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork) {
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad =
          first_wrong_so_far("DGBSVX", {letter(fact, "NEF", 1), letter<Op>(trans, 2), size(n, 3), size(kl, 4),
                                        size(ku, 5), size(nrhs, 6), holds_band(ab, {kl, ku}, 8),
                                        holds_band(afb, {kl, kl, ku}, 10), letter(equed, "NRCB", 12)}))
    return bad;
  Scaling rows{equed, "RB", r}, columns{equed, "CB", c};
  if (Info bad = first_wrong(
          "DGBSVX", {rows.positive(n, 13), columns.positive(n, 14), holds(b, n, 16), holds(x, n, 18)}))
    return bad;
  if (double amax;
      is(fact, 'E') && dgbequ(n, n, kl, ku, ab, r, c, rows.condition, columns.condition, amax) == 0)
    dlaqgb(n, n, kl, ku, ab, r, c, rows.condition, columns.condition, amax, equed);

  const bool plain = is(trans, 'N');
  const char norm = plain ? '1' : 'I';
  const Banded a = general_band(n, n, kl, ku, ab);
  (plain ? rows : columns).apply(n, nrhs, b);
  const Info info = Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] { return copy_and_factor(a, afb, ipiv); },
      [&] { dgbcon(norm, n, kl, ku, afb, ipiv, dlangb(norm, n, kl, ku, ab, work), rcond, work, iwork); },
      [&] {
        dgbtrs(trans, n, kl, ku, nrhs, afb, ipiv, x);
        dgbrfs(trans, n, kl, ku, nrhs, ab, afb, ipiv, b, x, ferr, berr, work, iwork);
        (plain ? columns : rows).restore(n, nrhs, x, ferr);
      });
  if (info >= 0 && n > 0) work(1) = pivot_growth(a, sound_columns(info, n), afb, work);
  return info;
}

}  // namespace lapack
