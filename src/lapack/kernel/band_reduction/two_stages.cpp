#include "lapack/kernel/band_reduction/two_stages.hpp"

#include <algorithm>

#include "blas/thread/offload.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/qr/qr.hpp"

namespace lapack {
namespace {

// V gets the reflector of this step of a panel, with its unit and its zeros. Returns its column.
idx spell_out(Uplo uplo, idx m, idx nb, idx step, CMat a, DMat v) {
  const idx k = uplo == Lower ? 1 + step : nb - step, unit = uplo == Lower ? 1 + step : m - step;
  const idx tail = uplo == Lower ? unit + 1 : 1, zeros = uplo == Lower ? 1 : unit + 1;
  std::fill_n(&v(zeros, k), step, 0.0);
  v(unit, k) = 1;
  blas::xdcopy(m - step - 1, a.down(tail, k), v.down(tail, k));
  return k;
}

// The reflectors stand kd columns from where dorgqr and dorgql want them, and leave kd rows and columns
// alone.
Info form_q(Uplo uplo, idx n, idx kd, DMat a, DArray tau, DArray work, idx lwork) {
  const idx m = max(0, n - kd), first = uplo == Lower ? 1 + n - m : 1, unit = uplo == Lower ? 1 : m + 1;
  for (idx step = m - 1; step >= 0; --step) {
    const idx j = uplo == Lower ? first + step : m - step;
    if (uplo == Lower) blas::xdcopy(n - j, a.down(j + 1, j - kd), a.down(j + 1, j));
    else blas::xdcopy(j - 1, a.down(1, j + kd), a.down(1, j));
  }
  xdlaset('A', n - m, m, 0, 0, a.from(unit, first)), xdlaset('A', m, n - m, 0, 0, a.from(first, unit));
  xdlaset('A', n - m, n - m, 0, 1, a.from(unit, unit));
  if (m == 0) return 0;
  tau(uplo == Lower ? m : kd + 1) = 0;  // a column with one entry had no reflector
  return uplo == Lower ? dorgqr(m, m, m, a.from(first, first), tau, work, lwork)
                       : dorgql(m, m, m, a, tau.from(kd + 1), work, lwork);
}

bool is_worth_a_card(idx n, idx kd) { return n >= 8000 && kd >= 20; }

}  // namespace

void dsyrb2(Uplo uplo, idx m, idx nb, DMat a, DArray tau, DMat v, DMat y) {
  xdlaset('A', m, nb, 0, 0, v), xdlaset('A', m, nb, 0, 0, y);
  const auto column = [&](idx step) { return uplo == Lower ? 1 + step : nb - step; };
  for (idx step = 0; step < min(nb, m - 1); ++step) {
    const idx k = column(step);
    dlarfg(m - step, a(uplo == Lower ? k : m - step, k), a.down(uplo == Lower ? k + 1 : 1, k), tau(k));
    const CVec x = v.down(1, spell_out(uplo, m, nb, step, a, v));
    blas::xdaxpy(m, tau(k), x, y.down(1, k));
    for (idx other = 0; other < nb; ++other) {
      const idx j = column(other);
      if (other < step)
        blas::xdaxpy(m, -tau(k) * blas::xddot(m, v.down(1, j), x), y.down(1, j), y.down(1, k));
      if (other > step) blas::xdaxpy(m, -tau(k) * blas::xddot(m, a.down(1, j), x), x, a.down(1, j));
    }
  }
}

void dsyrb2m(Uplo uplo, idx m, idx nb, DMat a, DArray tau, DMat v, DMat y, DArray buffer) {
  const DMat t{buffer.p, nb};
  const DArray work = buffer.from(1 + nb * nb);
  if (uplo == Lower) dgeqrf_pf(m, nb, a, tau, t, work, safe_minimum / eps);
  else dgeqlf_pf(m, nb, a, tau, t, work, nb * max(1, serv::get_max_threads()));
  for (idx step = 0; step < nb; ++step) spell_out(uplo, m, nb, step, a, v);
  dlacpy('A', m, nb, v, y);
  blas::dtrmm(Right, other(uplo), NoTrans, NonUnit, m, nb, 1, t, y);
}

BandPanel TwoStageProblem::panel(idx done) const {
  const idx width = panel_width(), row = uplo == Lower ? 1 + done + kd : 1;
  const DMat v{work.p, n};
  return {uplo,
          uplo == Lower ? 1 + done : n - done - width + 1,
          width,
          row,
          n - done - kd,
          a.from(row, row),
          v,
          v.from(1, 1 + width),
          v.from(1 + width, 1 + 2 * width)};
}

void TwoStageProblem::factor(const BandPanel& p, DArray buffer) const {
  const DMat panel = a.from(p.row, p.column), spare = p.v.from(1, 1 + 2 * p.width);
  if (buffer.p && p.m > p.width) dsyrb2m(uplo, p.m, p.width, panel, tau.from(p.column), p.v, p.y, buffer);
  else dsyrb2(uplo, p.m, p.width, panel, tau.from(p.column), p.v, p.y);
  if (const idx between = kd - p.width; between > 0) {
    const DMat c = a.from(p.row, uplo == Lower ? p.column + p.width : p.m + 1);
    blas::dgemm(Trans, NoTrans, between, p.width, p.m, 1, c, p.y, 0, spare);
    blas::dgemm(NoTrans, Trans, p.m, between, p.width, -1, p.v, spare, 1, c);
  }
  if (is(jobz, 'U')) {
    blas::dgemm(NoTrans, NoTrans, n, p.width, p.m, 1, q.from(1, p.row), p.y, 0, spare);
    blas::dgemm(NoTrans, Trans, n, p.m, p.width, -1, spare, p.v, 1, q.from(1, p.row));
  }
}

void TwoStageProblem::correct(const BandPanel& p) const {
  const DMat s = p.v.from(1, 1 + 2 * p.width);  // above X
  blas::dgemm(Trans, NoTrans, p.width, p.width, p.m, 1, p.y, p.x, 0, s);
  blas::dgemm(NoTrans, NoTrans, p.m, p.width, p.width, -0.5, p.v, s, 1, p.x);
}

Info TwoStageProblem::finish() const {
  const DMat band{work.p, 2 * kd + 1};
  const DArray rest = &band(1, n + 1);
  for (idx j = 1; j <= n; ++j)
    blas::xdcopy(min(kd, n - j) + 1, uplo == Lower ? a.down(j, j) : a.right(j, j), band.down(1, j));
  if (is(jobz, 'V'))
    if (Info failed = form_q(uplo, n, kd, a, tau, rest, lwork - n * band.ld)) return failed;
  chase_bulges(n, kd, band, d, e, is(jobz, 'V') ? a : is(jobz, 'U') ? q : DMat{}, rest);
  return 0;
}

double best_work_of_dsyrdb(bool vectors, idx n, idx kd) {
  const double order = n, width = kd;
  return (3 * width + 3 + max(1, serv::get_max_threads())) * order +
         (vectors ? 2 * ((width + 2) * order + 5 * width * (order + width)) : 0);
}

Info dsyrdb(char jobz, char uplo, idx n, idx kd, DMat a, DArray d, DArray e, DArray tau, DMat q, DArray work,
            idx lwork) {
  return TwoStageProblem{jobz, as<Uplo>(uplo), n, kd, a, d, e, tau, q, work, lwork}.solve(
      [] { return RestOnHost{}; });
}
Info ao_dsyrdb(char jobz, char uplo, idx n, idx kd, DMat a, DArray d, DArray e, DArray tau, DMat q,
               DArray work, idx lwork) {
  if (blas::can_offload && is_worth_a_card(n, kd))
    return offload_two_stages({jobz, as<Uplo>(uplo), n, kd, a, d, e, tau, q, work, lwork}, false);
  return dsyrdb(jobz, uplo, n, kd, a, d, e, tau, q, work, lwork);
}
Info ao_dsyrdb2(char jobz, char uplo, idx n, idx kd, DMat a, DArray d, DArray e, DArray tau, DMat q,
                DArray work, idx lwork) {
  if (blas::can_offload && is_worth_a_card(n, kd))
    return offload_two_stages({jobz, as<Uplo>(uplo), n, kd, a, d, e, tau, q, work, lwork}, true);
  return dsyrdb(jobz, uplo, n, kd, a, d, e, tau, q, work, lwork);
}

}  // namespace lapack
