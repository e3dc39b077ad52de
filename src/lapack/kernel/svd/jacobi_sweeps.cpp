#include "lapack/kernel/svd/jacobi_sweeps.hpp"

#include <utility>

#include "blas/blas.hpp"
#include "lapack/base/fold.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/svd/jacobi.hpp"

namespace lapack {
namespace {

double root_or_zero(double x) { return std::sqrt(max(x, 0.0)); }
void rescale(idx m, double from, double to, double* x) { dlascl('G', 0, 0, from, to, m, 1, {x, m}); }

// Both outer forms; the arguments behind n1 stand one place later in dgsvj1.
Info sweeps(const char* name, char jobv, idx m, idx n, const idx* n1, DMat a, DArray d, DArray sva, idx mv,
            DMat v, double eps, double sfmin, double tol, idx nsweep, DArray work, idx lwork) {
  const int later = n1 != nullptr;
  const idx rows = is(jobv, 'V') ? n : is(jobv, 'A') ? mv : 0;
  if (Info bad = first_wrong(name, {letter(jobv, "VAN", 1),
                                    size(m, 2),
                                    between(n, 0, m, 3),
                                    between(n1 ? *n1 : 0, 0, n, 4),
                                    {a.ld < m, 5 + later},
                                    {!is(jobv, 'N') && mv < 0, 8 + later},
                                    {!is(jobv, 'N') && v.ld < rows, 10 + later},
                                    {tol <= eps, 13 + later},
                                    size(nsweep, 14 + later),
                                    {lwork < m, 16 + later}}))
    return bad;
  if (n == 0) return 0;
  JacobiSweeps jacobi{m, n, a, d, sva, rows, v, eps, sfmin, tol, work};
  const idx last = jacobi.run(nsweep, n1 ? *n1 : -1);
  jacobi.sort();
  return last > nsweep ? nsweep - 1 : 0;
}

}  // namespace

double JacobiSweeps::measure(idx p, double about) const {
  if (about > root_sfmin && about < 1 / root_sfmin) return blas::dnrm2(m, a.down(1, p)) * d(p);
  double scale = 0, sum = 1;
  dlassq(m, a.down(1, p), scale, sum);
  return std::sqrt(sum) * scale * d(p);
}

// Where the dot product would leave the range, one column is scaled to length 1 first.
double JacobiSweeps::cosine(idx p, idx q, double np, double nq) const {
  if (nq >= 1 ? np < big / nq : np > small / nq)
    return blas::xddot(m, a.down(1, p), a.down(1, q)) * d(p) * d(q) / nq / np;
  if (nq < 1) std::swap(p, q), std::swap(np, nq);
  blas::xdcopy(m, a.down(1, p), work);
  rescale(m, np, d(p), work.p);
  return blas::xddot(m, work, a.down(1, q)) * d(q) / nq;
}

// By the tangent t. The cosine shrinks both factors while they are large; otherwise two shears, one after the
// other, shrink the larger factor and let the smaller grow, so that none drifts out of range.
void JacobiSweeps::rotate(idx p, idx q, double t) {
  const double c = std::sqrt(1 / (t * t + 1)), s = c * t;
  largest_sine = max(largest_sine, std::fabs(s));
  if (c == 1 || (d(p) >= 1 && d(q) >= 1)) {
    const double shears[]{0, 0, t * (d(p) / d(q)), -(t * (d(q) / d(p))), 0};
    blas::drotm(m, a.down(1, p), a.down(1, q), shears);
    if (mv > 0) blas::drotm(mv, v.down(1, p), v.down(1, q), shears);
    d(p) *= c, d(q) *= c;
    return;
  }
  const double way = d(p) >= d(q) ? 1 : -1;
  if (way < 0) std::swap(p, q);
  const double first = -(way * t * (d(q) / d(p))), second = way * c * s * (d(p) / d(q));
  const auto shear = [&](idx rows, DMat x) {
    blas::xdaxpy(rows, first, x.down(1, q), x.down(1, p));
    blas::xdaxpy(rows, second, x.down(1, p), x.down(1, q));
  };
  shear(m, a);
  if (mv > 0) shear(mv, v);
  d(p) *= c, d(q) /= c;
}

// The smaller of the two angles that make the columns orthogonal; `reversed` says that q is the longer.
void JacobiSweeps::rotate_pair(idx p, idx q, double& np, double g, bool reversed) {
  const double nq = sva(q), q_by_p = nq / np, p_by_q = np / nq, way = reversed ? 1 : -1;
  const double theta = way * (std::fabs(q_by_p - p_by_q) * 0.5 / g);
  const double t = std::fabs(theta) > 1 / root_eps
                       ? 0.5 / theta
                       : 1 / (theta + way * sign(std::sqrt(theta * theta + 1), g));
  sva(q) = nq * root_or_zero(1 + t * p_by_q * g);
  np *= root_or_zero(1 - t * q_by_p * g);
  rotate(p, q, t);
}

// For lengths so far apart that the angle underflows: takes from column q its part along p, and returns its
// length.
double JacobiSweeps::project(idx p, idx q, double np, double nq, double g) {
  blas::xdcopy(m, a.down(1, p), work);
  rescale(m, np, 1, work.p), rescale(m, nq, 1, &a(1, q));
  blas::xdaxpy(m, -(g * d(p) / d(q)), work, a.down(1, q));
  rescale(m, 1, nq, &a(1, q));
  largest_sine = max(largest_sine, sfmin);
  return nq * root_or_zero(1 - g * g);
}

// Whether the pair needed it. np is the length of p; in a diagonal tile that is the longer column.
bool JacobiSweeps::orthogonalise(Tile tile, idx p, idx q, double& np) {
  const double nq = sva(q), before = np;
  if (!(nq > zero_length && np > zero_length)) return false;
  const double g = cosine(p, q, np, nq);
  largest_cosine = max(largest_cosine, std::fabs(g));
  if (!(std::fabs(g) > tol)) return false;

  const bool reversed = tile == OffDiagonal && nq > np;
  const double longer = reversed ? nq : np, shorter = reversed ? np : nq;
  if (nq >= 1 ? small * longer <= shorter : longer <= shorter / small) rotate_pair(p, q, np, g, reversed);
  else if (reversed) np = project(q, p, nq, np, g);
  else sva(q) = project(p, q, np, nq, g);

  if (square(sva(q) / nq) <= trusted) sva(q) = measure(q, nq);
  if (square(np / before) <= trusted) np = measure(p, np);
  return true;
}

idx JacobiSweeps::bring_longest_to(idx p) {
  const idx q = p - 1 + blas::idamax(n - p + 1, sva.from(p));
  if (q == p) return q;
  std::swap(sva(p), sva(q)), std::swap(d(p), d(q));
  blas::xdswap(m, a.down(1, p), a.down(1, q));
  if (mv > 0) blas::xdswap(mv, v.down(1, p), v.down(1, q));
  return q;
}

// A row that was given up has a negative length until its block of rows is done.
void JacobiSweeps::diagonal_tile(Tile tile, Span columns) {
  const bool counts = tile == Diagonal;
  for (idx p = columns.from; p < min(columns.end(), n); ++p) {
    if (exchanges) missed |= bring_longest_to(p) >= columns.end() && counts && p > columns.from;
    double& np = sva(p);
    if (counts) np = measure(p, np);
    if (counts && np == 0) skipped += columns.end() - 1 - p;
    if (!(np > 0)) continue;
    for (idx q = p + 1, in_a_row = 0; q < columns.end(); ++q) {
      if (!orthogonalise(tile, p, q, np)) skipped += counts, ++in_a_row;
      else if (counts) skipped = in_a_row = 0, ++rotations;
      if (hasty && in_a_row > min<idx>(5, width)) {
        if (counts) np = -np;
        skipped = 0;
        break;
      }
    }
  }
}

// False if the tiles to its right are given up.
bool JacobiSweeps::off_diagonal_tile(Span rows, Span columns) {
  idx in_the_tile = 0;
  for (idx p = rows.from; p < rows.end(); ++p) {
    double& np = sva(p);
    if (np == 0) skipped += columns.n;
    if (np < 0) skipped = 0;
    if (!(np > 0)) continue;
    for (idx q = columns.from, in_a_row = 0; q < columns.end(); ++q) {
      if (orthogonalise(OffDiagonal, p, q, np)) skipped = in_a_row = 0, ++rotations;
      else ++skipped, ++in_a_row, ++in_the_tile;
      if (hasty && in_the_tile >= width * width) {
        skipped = 0;
        return false;
      }
      if (hasty && in_a_row > min<idx>(5, width)) {
        np = -np, skipped = 0;
        break;
      }
    }
  }
  return true;
}

void JacobiSweeps::sweep(idx n1) {
  missed = false;
  largest_cosine = largest_sine = 0;
  rotations = skipped = 0;
  for (const Span rows : Steps{{1, n1 < 0 ? n : n1}, width}) {
    const idx first = n1 < 0 ? rows.end() : n1 + 1;
    const Steps others{{first, n - first + 1}, width};
    if (n1 < 0) diagonal_tile(Diagonal, rows), diagonal_tile(Ahead, *others);
    for (const Span columns : others)
      if (!off_diagonal_tile(rows, columns)) break;
    for (idx p = rows.from; p < rows.end(); ++p) sva(p) = std::fabs(sva(p));
  }
  sva(n) = measure(n, sva(n));
}

idx JacobiSweeps::run(idx most, idx n1) {
  const std::int64_t pairs = n1 < 0 ? std::int64_t{n} * (n - 1) / 2 : std::int64_t{n1} * (n - n1);
  for (idx i = 1; i <= most; ++i) {
    hasty = i <= hasty_sweeps;
    sweep(n1);
    if (i < hasty_sweeps && (largest_cosine <= std::sqrt(tol) || rotations <= n)) hasty_sweeps = i;
    const bool orthogonal = skipped >= pairs || (i > hasty_sweeps + 1 && largest_cosine < slack * tol &&
                                                 double(n) * largest_cosine * largest_sine < tol);
    if (!orthogonal) continue;
    if (!missed || i == most) return i;  // else one more, in which all columns meet
    exchanges = false;
  }
  return most + 1;
}

void JacobiSweeps::sort() {
  for (idx p = 1; p < n; ++p) bring_longest_to(p);
}

Info dgsvj0(char jobv, idx m, idx n, DMat a, DArray d, DArray sva, idx mv, DMat v, double eps, double sfmin,
            double tol, idx nsweep, DArray work, idx lwork) {
  return sweeps("DGSVJ0", jobv, m, n, nullptr, a, d, sva, mv, v, eps, sfmin, tol, nsweep, work, lwork);
}

Info dgsvj1(char jobv, idx m, idx n, idx n1, DMat a, DArray d, DArray sva, idx mv, DMat v, double eps,
            double sfmin, double tol, idx nsweep, DArray work, idx lwork) {
  return sweeps("DGSVJ1", jobv, m, n, &n1, a, d, sva, mv, v, eps, sfmin, tol, nsweep, work, lwork);
}

}  // namespace lapack
