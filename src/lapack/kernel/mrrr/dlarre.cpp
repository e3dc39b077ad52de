// The roots of the representation trees. The entries of T need not determine its small eigenvalues to high
// relative accuracy, but those of a definite L D L' = T - sigma I do, and most with little element growth.
// sigma goes to the end of the wanted eigenvalues where more of them lie, since that widens their relative
// gaps. They are then found by dqds if most are wanted, otherwise by bisection.
#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/base/fold.hpp"
#include "lapack/base/untrapped.hpp"
#include "lapack/kernel/auxiliary/random.hpp"
#include "lapack/kernel/bidiagonal/dqds.hpp"
#include "lapack/kernel/mrrr/mrrr.hpp"
#include "lapack/kernel/mrrr/selection.hpp"

namespace lapack {
namespace {

using std::fabs;

constexpr double Coarse = 0x1p-26;

// One block of order 2 or more, and its wanted eigenvalues `low` to `high`, which stand in w from 1 on.
// Unless all of T's are wanted, they are known roughly.
struct Root {
  idx n, whole_order;
  DArray d, e;
  CArray e2;
  double pivmin;
  Interval bounds, range;  // Gerschgorin's, and that of all wanted eigenvalues
  idx low, high;
  DArray w, werr, wgap, work;
  idx wanted = high - low + 1;
  bool by_dqds = 2 * wanted > n;
  double diameter = bounds.width(), sigma = 0, side = 1;  // L D L' is positive if side is

  void find_gaps() const {
    for (idx i = 1; i < wanted; ++i) wgap(i) = max(0., (w(i + 1) - werr(i + 1)) - (w(i) + werr(i)));
  }
  void find_last_gap() const { wgap(wanted) = max(0., (range.right - sigma) - (w(wanted) + werr(wanted))); }

  bool choose_shift() {
    double least = w(1), least_error = werr(1), most = w(wanted), most_error = werr(wanted);
    if (by_dqds && (dlarrk(n, 1, bounds.left, bounds.right, d, e2, pivmin, Coarse, least, least_error) ||
                    dlarrk(n, n, bounds.left, bounds.right, d, e2, pivmin, Coarse, most, most_error)))
      return false;
    least -= least_error, most += most_error;
    Interval ends{max(bounds.left, least - 100 * ulp * fabs(least)),
                  min(bounds.right, most + 100 * ulp * fabs(most))};
    if (by_dqds) diameter = ends.width();
    else ends = {max(ends.left, range.left), min(ends.right, range.right)};
    const double quarter = 0.25 * ends.width();
    if (wanted == 1) sigma = bounds.left;
    else if (count_up_to(n, d, e, ends.left + quarter) - low >=
             high - count_up_to(n, d, e, ends.right - quarter))
      sigma = ends.left;
    else sigma = ends.right, side = -1;
    return true;
  }

  // By how much a shift that fails is moved outwards at first.
  double first_retreat() const {
    if (by_dqds) return max(diameter * ulp * whole_order + 2 * pivmin, 2 * ulp * fabs(sigma));
    if (wanted == 1) return werr(1);
    const double average = fabs((w(wanted) + werr(wanted) - w(1) - werr(1)) / (wanted - 1));
    return max(0.5 * max(wgap(side > 0 ? 1 : wanted - 1), average), werr(side > 0 ? 1 : wanted));
  }

  // Replaces d and e by the factors of T - sigma I if these are good.
  bool factor() const {
    const Untrapped zero_pivots;
    const DArray pivot = work, l = work.from(n + 1);
    Largest growth;
    bool definite = true;
    for (idx i = 1; i <= n; ++i) {
      if (i > 1) l(i - 1) = e(i - 1) * (1 / pivot(i - 1));
      pivot(i) = (d(i) - sigma) - (i > 1 ? l(i - 1) * e(i - 1) : 0);
      growth.take(fabs(pivot(i)));
      definite &= side * pivot(i) >= 0;
    }
    if (!(growth.value <= 64 * diameter) || (by_dqds && !definite)) return false;
    blas::xdcopy(n, pivot, d);
    blas::xdcopy(n - 1, l, e);
    e(n) = sigma;
    return true;
  }

  bool represent() {
    double retreat = first_retreat();
    const Interval safe = bounds.widened(2 * diameter * ulp * whole_order, 4 * pivmin);
    for (int attempt = 1; attempt <= 6; ++attempt) {
      if (factor()) return true;
      if (attempt == 5) sigma = side > 0 ? safe.left : safe.right;
      else sigma -= side * retreat, retreat *= 2;
    }
    return false;
  }

  // A few units in the last place break up clusters that are tighter than the precision, as in glued
  // matrices.
  void perturb() const {
    idx seed[]{1, 1, 1, 1};
    dlarnv(2, seed, 2 * n - 1, work);
    for (idx i = 1; i < n; ++i) d(i) *= 1 + 8 * ulp * work(i), e(i) *= 1 + 8 * ulp * work(n + i);
    d(n) *= 1 + 4 * ulp * work(n);
  }

  void bisect(double rtol1, double rtol2) const {
    for (idx i = 1; i <= wanted; ++i) w(i) -= sigma, werr(i) += fabs(w(i)) * ulp;
    for (idx i = 1; i < n; ++i) work(i) = d(i) * (e(i) * e(i));
    dlarrb(n, d, work, low, high, rtol1, rtol2, low - 1, w, wgap, werr, {}, {}, pivmin, diameter, n);
  }

  idx run_dqds() const {
    for (idx i = 1; i <= n; ++i)
      work(2 * i - 1) = fabs(d(i)), work(2 * i) = i < n ? e(i) * e(i) * fabs(d(i)) : 0;
    if (dlasq2(n, work)) return -5;
    if (std::any_of(work.p, work.p + n, [](double x) { return x < 0; })) return -6;
    const double accuracy = std::log(double(n)) * 4 * ulp;
    for (idx i = 1, number = low; i <= wanted; ++i, ++number)
      w(i) = side > 0 ? work(n + 1 - number) : -work(number), werr(i) = accuracy * fabs(w(i));
    find_gaps();
    return 0;
  }

  idx solve(double rtol1, double rtol2) {
    if (!by_dqds) {
      find_gaps();
      find_last_gap();
    }
    if (!choose_shift()) return -1;
    if (!represent()) return 2;
    if (wanted > 1) perturb();
    if (!by_dqds) bisect(rtol1, rtol2);
    else if (const idx failed = run_dqds()) return failed;
    find_last_gap();
    return 0;
  }
};

}  // namespace

Info dlarrr(idx n, CArray d, CArray e) {
  double above = 0,
         previous = 0;  // e(i - 1) and the root of d(i - 1), for the matrix scaled to a unit diagonal
  for (idx i = 1; i <= n; ++i) {
    const double root = std::sqrt(fabs(d(i)));
    if (root < 0x1p-485) return 1;
    const double beside = i > 1 ? fabs(e(i - 1)) / (previous * root) : 0;
    if (above + beside >= 0.999) return 1;
    above = beside, previous = root;
  }
  return 0;
}

Info dlarra(idx n, CArray d, DArray e, DArray e2, double spltol, double norm, idx& nsplit,
            Array<idx> isplit) {
  nsplit = 0;
  for (idx i = 1; i < n; ++i)
    if (fabs(e(i)) <=
        (spltol < 0 ? -spltol * norm : spltol * std::sqrt(fabs(d(i))) * std::sqrt(fabs(d(i + 1)))))
      e(i) = e2(i) = 0, isplit(++nsplit) = i;
  if (n > 0) isplit(++nsplit) = n;
  return 0;
}

Info dlarre(char range, idx n, double& vl, double& vu, const idx& il, const idx& iu, DArray d, DArray e,
            DArray e2, double rtol1, double rtol2, double spltol, idx& nsplit, Array<idx> isplit, idx& m,
            DArray w, DArray werr, DArray wgap, Array<idx> iblock, Array<idx> indexw, DArray gers,
            double& pivmin, DArray work, Array<idx> iwork) {
  m = nsplit = 0;
  if (n <= 0) return 0;
  e(n) = 0;
  double largest = 1;
  for (idx i = 1; i <= n; ++i) {
    const double radius = fabs(e(i)) + (i > 1 ? fabs(e(i - 1)) : 0);
    gers(2 * i - 1) = d(i) - radius, gers(2 * i) = d(i) + radius, largest = max(largest, fabs(e(i)));
    wgap(i) = 0;
  }
  pivmin = safe_minimum * (largest * largest);
  const Interval spectrum = gerschgorin(gers, 1, n);
  // Nearly a multiple of the identity has no width to measure e against, so the relative test always applies.
  dlarra(n, d, e, e2, fabs(spltol), 0, nsplit, isplit);
  if (spltol < 0) dlarra(n, d, e, e2, spltol, spectrum.width(), nsplit, isplit);

  const bool all = is(range, 'A');
  idx listed = 0;
  // To choose by number among several blocks takes their eigenvalues in full.
  const double accuracy = is(range, 'I') && nsplit > 1 ? 2 * ulp : Coarse;
  if (all && n > 1) vl = spectrum.left, vu = spectrum.right;
  if (!all && dlarrd(range, 'B', n, vl, vu, il, iu, gers, accuracy, d, e, e2, pivmin, nsplit, isplit, listed,
                     w, werr, vl, vu, iblock, indexw, work, iwork))
    return -1;
  for (idx i = listed + 1; i <= n; ++i) w(i) = werr(i) = 0, iblock(i) = indexw(i) = 0;

  for (idx block = 1, first = 1; block <= nsplit; first = isplit(block++) + 1) {
    const idx order = isplit(block) - first + 1, low = all ? 1 : m < listed ? indexw(m + 1) : 0;
    idx wanted = all ? order : 0;
    while (m + wanted < listed && iblock(m + wanted + 1) == block) ++wanted;
    if (wanted == 0) continue;
    if (order == 1) w(m + 1) = d(first);
    else if (const idx failed = Root{order,
                                     n,
                                     d.from(first),
                                     e.from(first),
                                     e2.from(first),
                                     pivmin,
                                     gerschgorin(gers, first, isplit(block)),
                                     {vl, vu},
                                     low,
                                     low + wanted - 1,
                                     w.from(m + 1),
                                     werr.from(m + 1),
                                     wgap.from(m + 1),
                                     work}
                                    .solve(rtol1, rtol2))
      return failed;
    for (idx i = 0; i < wanted; ++i) ++m, iblock(m) = block, indexw(m) = low + i;
  }
  return 0;
}

}  // namespace lapack
