// The representation tree of Dhillon and Parlett. An eigenvalue whose gaps are large relative to its size
// gets its vector from one twisted factorization, and that is orthogonal to the others without any further
// work. A cluster gets a representation of its own, shifted so close to it that its eigenvalues become small
// and their relative gaps large, and is treated in the same way one level down. Until its turn comes that
// representation waits in the first two of the cluster's columns of Z.
#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/mrrr/mrrr.hpp"
#include "lapack/kernel/mrrr/selection.hpp"

namespace lapack {
namespace {

using std::fabs;

constexpr double FullAccuracy = 2 * ulp;

// One block: its rows and its m eigenvalues count from 1, and eigenvalue k is number offset + k of the block.
// The vectors `first_wanted` to `last_wanted` are computed.
struct Tree {
  idx n, rows_above, m, offset, first_wanted, last_wanted;
  DArray d, l, w, werr, wgap;
  DMat z;
  Array<idx> isuppz;
  double vl, pivmin, diameter, least_gap, rtol1, rtol2;
  DArray work;
  // The eigenvalues relative to the representation that holds them; w has them relative to T.
  DArray shifted = work, ld = work.from(n + 1), lld = work.from(2 * n + 1), spare = work.from(3 * n + 1);
  double sigma = l(n);

  void refine(idx first, idx last, double by_gap, double by_size, idx twist = 0) const {
    dlarrb(n, d, lld, offset + first, offset + last, by_gap, by_size, offset, shifted, wgap, werr, {}, {},
           pivmin, diameter, twist);
  }
  void widen_gap(idx k) const {
    if (k >= 1 && k < m) wgap(k) = max(wgap(k), w(k + 1) - werr(k + 1) - w(k) - werr(k));
  }
  DMat parking(idx first) const { return z.from(1, std::clamp(first, first_wanted - 1, last_wanted)); }

  void find_products() const {
    for (idx i = 1; i < n; ++i) ld(i) = d(i) * l(i), lld(i) = ld(i) * l(i);
  }
  void park_child(idx first, idx last) const {
    const double left_gap = first == 1 ? max(0., w(1) - werr(1) - vl) : wgap(first - 1),
                 right_gap = wgap(last);
    for (const idx end : {first, last}) refine(end, end, FullAccuracy, FullAccuracy);
    if (last < first_wanted || first > last_wanted) return;
    const DMat place = parking(first);
    double tau;
    dlarrf(n, d, l, ld, first, last, shifted, wgap, werr, diameter, left_gap, right_gap, pivmin, tau,
           &place(1, 1), &place(1, 2), spare);
    place(n, 2) = sigma + tau;
    for (idx k = first; k <= last; ++k) {
      const double before = fabs(shifted(k));
      shifted(k) -= tau, werr(k) += 3 * ulp * before + 4 * ulp * fabs(shifted(k));
    }
  }
  void enter_child(idx first, idx last) {
    const DMat place = parking(first);
    blas::xdcopy(n, place.down(1, 1), d);
    blas::xdcopy(n - 1, place.down(1, 2), l);
    sigma = place(n, 2);
    xdlaset('A', n, 2, 0, 0, place);
    find_products();
    refine(first, last, rtol1, rtol2);
    widen_gap(first - 1), widen_gap(last);
    for (idx k = first; k <= last; ++k) w(k) = shifted(k) + sigma;
  }

  // The latest vector of an eigenvalue, and the rows that any of its vectors touched.
  struct Iterate {
    idx twist = 0, below = 0, support[2]{}, top, bottom = 1;
    double scale = 0, residual = 0, correction = 0;
  };
  void solve(idx k, double lambda, double gaptol, Iterate& x) const {
    double squares, gamma;
    dlar1v(n, 1, n, lambda, d, l, ld, lld, pivmin, gaptol, &z(1, k), true, x.below, squares, gamma, x.twist,
           x.support, x.scale, x.residual, x.correction, spare);
    x.top = min(x.top, x.support[0]), x.bottom = max(x.bottom, x.support[1]);
  }

  // Rayleigh quotient iteration, and bisection when that leaves the interval. Returns the eigenvalue.
  double iterate(idx k, Interval around, double gap, Iterate& x) const {
    const double gaptol = k == 1 || k == m ? 0 : gap * ulp, good = 4 * std::log(double(n)) * ulp * gap;
    double lambda = shifted(k), best = lambda, best_residual = 0;
    // An unwanted neighbour may be as close as it likes, and the iteration could take its twist.
    bool bisect = (k == 1 && offset > 0) || (k == m && offset + m < n), corrected = false, last = false;
    for (int step = 1;; ++step) {
      if (bisect) {
        refine(k, k, 0, FullAccuracy, x.twist);
        lambda = shifted(k), x.twist = 0, last = true;
      }
      solve(k, lambda, gaptol, x);
      if (step == 1 || x.residual < best_residual) best_residual = x.residual, best = lambda;
      if (last || !(x.residual > good && fabs(x.correction) > FullAccuracy * fabs(lambda))) break;
      const bool too_low = offset + k > x.below;
      const double next = lambda + x.correction;
      bisect =
          !((too_low ? x.correction >= 0 : x.correction <= 0) && around.left <= next && next <= around.right);
      if (!bisect) {
        (too_low ? around.left : around.right) = lambda;
        shifted(k) = around.middle(), werr(k) = 0.5 * around.width(), lambda = next, corrected = true;
      }
      if (around.width() < FullAccuracy * fabs(lambda)) last = true;
      else if (step == 10) bisect = true;
    }
    if (corrected && last && best_residual <= x.residual) solve(k, lambda = best, gaptol, x);
    return lambda;
  }

  void singleton(idx k) const {
    if (k < first_wanted || k > last_wanted) return void(w(k) = shifted(k) + sigma);
    const Interval around{shifted(k) - werr(k), shifted(k) + werr(k)};
    const double unknown = ulp * around.magnitude(), right_gap = wgap(k);
    wgap(k) = min(k == 1 ? unknown : wgap(k - 1), k == m ? unknown : right_gap);
    Iterate x{.top = n};
    shifted(k) = iterate(k, around, wgap(k), x);
    const auto [from, to] = x.support;
    for (idx i = x.top; i < from; ++i) z(i, k) = 0;
    for (idx i = to + 1; i <= x.bottom; ++i) z(i, k) = 0;
    blas::dscal(to - from + 1, x.scale, z.down(from, k));
    isuppz(2 * k - 1) = rows_above + from, isuppz(2 * k) = rows_above + to;
    w(k) = shifted(k) + sigma;
    if (k < m) wgap(k) = right_gap;
    widen_gap(k - 1), widen_gap(k);
  }

  // Level by level. `clusters` has room for two lists of m numbers, the first and last eigenvalue of each
  // cluster. False if the tree grows too deep, or for a NaN, which would let it.
  bool walk(Array<idx> clusters, idx deepest) {
    for (idx k = 1; k <= m; ++k) shifted(k) = w(k), w(k) += sigma;
    find_products();
    idx *level = clusters.p, *next = level + max(2, m), length = 2;
    level[0] = 1, level[1] = m;
    for (idx depth = 0; length > 0; ++depth, std::swap(level, next)) {
      if (depth > deepest) return false;
      idx children = 0;
      for (idx c = 0; c < length; c += 2) {
        if (depth > 0) enter_child(level[c], level[c + 1]);
        for (idx first = level[c], k = first; k <= level[c + 1]; ++k) {
          if (std::isnan(shifted(k))) return false;
          if (k < level[c + 1] && !(wgap(k) >= least_gap * fabs(shifted(k)))) continue;
          if (k == first) singleton(k);
          else park_child(first, k);
          if (k > first && k >= first_wanted && first <= last_wanted)
            next[children++] = first, next[children++] = k;
          first = k + 1;
        }
      }
      length = children;
    }
    return true;
  }
};

}  // namespace

Info dlarrv(idx n, double vl, const double*, DArray d, DArray l, double pivmin, Array<const idx> isplit,
            idx m, idx dol, idx dou, double minrgp, double& rtol1, double& rtol2, DArray w, DArray werr,
            DArray wgap, Array<const idx> iblock, Array<const idx> indexw, CArray gers, DMat z,
            Array<idx> isuppz, DArray work, Array<idx> iwork) {
  if (n <= 0 || m <= 0) return 0;
  const idx first_column = max(1, dol - 1);
  dlaset('A', n, min(m, dou + 1) - first_column + 1, 0, 0, z.from(1, first_column));
  // Whoever computes the other vectors must see the same clusters.
  if (dol != 1 || dou != m) rtol1 = rtol2 = 4 * ulp;
  for (idx first = 1, last; first <= m; first = last + 1) {
    const idx block = iblock(first), top = block == 1 ? 1 : isplit(block - 1) + 1, bottom = isplit(block);
    for (last = first; last < m && iblock(last + 1) == block;) ++last;
    if (last < dol || first > dou) continue;
    if (top == bottom) {
      z(top, first) = 1, isuppz(2 * first - 1) = isuppz(2 * first) = top, w(first) += l(top);
      continue;
    }
    Tree tree{bottom - top + 1,
              top - 1,
              last - first + 1,
              indexw(first) - 1,
              dol - first + 1,
              dou - first + 1,
              d.from(top),
              l.from(top),
              w.from(first),
              werr.from(first),
              wgap.from(first),
              z.from(top, first),
              isuppz.from(2 * first - 1),
              vl,
              pivmin,
              gerschgorin(gers, top, bottom).width(),
              minrgp,
              rtol1,
              rtol2,
              work};
    if (!tree.walk(iwork, m)) return -2;
  }
  return 0;
}

}  // namespace lapack
