/*
 * Computes eigenvalues of an array of q and e and, from the squares of its entries, the singular
 * values of a bidiagonal matrix. dlasq1 scales, squares and takes the roots; dqds checks and
 * interleaves the input, and Iteration works upwards from the bottom block. A step is one call of
 * dlasq3, which deflates, has dlasq4 choose a shift, transforms into the other set and adds the
 * shift to sigma once it has succeeded. Converged values collect in the q of set 0, whichever set
 * is current, and are sorted last.
 */
#include "lapack/kernel/bidiagonal/dqds.hpp"

#include <cmath>
#include <utility>

#include "lapack/base/fold.hpp"
#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"

namespace lapack {
namespace {

using Set = QdSet<double>;
constexpr double tol = 100 * ulp, tol2 = tol * tol;
constexpr double bias = 1.5;  // a block is reversed when its last q is so much larger than its first

// The flipped matrix has the same singular values. For rows 1 to 4, q1 and q4, e1 and e3, then q2
// and q3 trade places; e(last) stays, as it lies outside the block.
void reverse(Set set, idx first, idx last) {
  for (; first < last; ++first, --last) {
    std::swap(set.q(first), set.q(last));
    std::swap(set.e(first), set.e(last - 1));
  }
}

// Turns the two q of a block of order 2 into its eigenvalues, the larger first.
void solve_pair(double& q1, double e, double& q2) {
  // The eigenvalues have the sum q1 + e + q2 and the product q1 q2. For q1 = 2, e = 1, q2 = 2: t =
  // 0.5, s first 4 and then 1, large = 4, and q2 becomes 2 * 2 / 4 = 1.
  if (q2 > q1) std::swap(q1, q2);
  const double t = 0.5 * ((q1 - q2) + e);
  if (!(e > q2 * tol2) || t == 0) return;
  double s = q2 * (e / t);
  s = q2 * (e / (s <= t ? t * (1 + std::sqrt(1 + s / t)) : t + std::sqrt(t) * std::sqrt(t + s)));
  const double large = q1 + (s + e);
  // The smaller comes from the product, not from a difference that would cancel, and needs q1
  // before it is overwritten.
  q2 *= q1 / large;
  q1 = large;
}

// Moves n0 up past the eigenvalues that have converged, and leaves them in the q of set 0.
void deflate(idx i0, idx& n0, Set now, double sigma) {
  const Set old = now.other(), results{now.z, 0};
  while (n0 >= i0) {
    const bool pair = n0 == i0 + 1;
    // One negligible e, in the current set or the one before, is enough to part off the last row.
    // The loop goes on, so a single call can remove several.
    if (n0 == i0 ||
        (!pair && !(now.e(n0 - 1) > tol2 * (sigma + now.q(n0)) && old.e(n0 - 1) > tol2 * now.q(n0 - 1)))) {
      results.q(n0) = now.q(n0) + sigma;
      n0 -= 1;
    } else if (pair || !(now.e(n0 - 2) > tol2 * sigma && old.e(n0 - 2) > tol2 * now.q(n0 - 2))) {
      solve_pair(now.q(n0 - 1), now.e(n0 - 1), now.q(n0));
      for (const idx k : {n0 - 1, n0}) results.q(k) = now.q(k) + sigma;
      n0 -= 2;
    } else {
      return;
    }
  }
}

// sigma + low += tau, where `low` keeps what sigma has no digits for.
void accumulate(double& sigma, double& low, double tau) {
  // In three decimal digits, sigma = 100 and two shifts of 0.4: the first leaves sigma and makes
  // low 0.4, the second makes low 0.8, sigma 101 and low -0.2.
  const double before = sigma;
  if (tau < sigma) {
    low += tau;
    sigma += low;
    low -= sigma - before;
  } else {
    sigma += tau;
    low = before + (low - (sigma - tau));
  }
}

// A transform without a shift that marks every negligible e as the end of a block.
void split_and_transform(Set from, idx n) {
  const Set to = from.other();
  // The first pass runs from the bottom up and only marks; the second transforms downwards and
  // marks again, since an e may be negligible in one direction alone.
  double d = from.q(n);
  for (idx k = n - 1; k >= 1; --k)
    if (from.e(k) <= tol2 * d) from.e(k) = -0.0, d = from.q(k);
    else d = from.q(k) * (d / (d + from.e(k)));
  d = from.q(1);
  for (idx k = 1; k < n; ++k) {
    const double e = from.e(k), next = from.q(k + 1), q = to.q(k) = d + e;
    if (e <= tol2 * d) {
      from.e(k) = -0.0;
      to.q(k) = d, to.e(k) = 0, d = next;
    } else if (safe_minimum * next < q && safe_minimum * q < next) {
      // The quotient next / q is formed only where it can neither overflow nor underflow.
      // Otherwise e / q and d / q serve, which are at most 1 because q = d + e.
      to.e(k) = e * (next / q), d *= next / q;
    } else {
      to.e(k) = next * (e / q), d = next * (d / q);
    }
  }
  to.q(n) = d;
}

struct Iteration {
  DArray z;
  idx n;
  Set now{z, 0}, old{z, 1};  // between two pairs of steps
  idx i0 = 1, n0 = n, pp = 0, type = 0, failures = 0, transforms = 2;
  double divisions = 2 * double(n - 1);  // a few n^2 of them: too many for 32 bits
  double sigma = 0, low = 0, qmax = 0, tau = 0, g = 0;
  double dmin = 0, dmin1 = 0, dmin2 = 0, dn = 0, dn1 = 0, dn2 = 0;

  Info run(idx steps_per_row) {
    if (bias * now.q(1) < now.q(n)) reverse(now, 1, n);
    // Two transforms bring the current values back to set 0 and leave their predecessors in set 1,
    // which the deflation tests also read.
    split_and_transform(now, n);
    split_and_transform(old, n);
    while (n0 >= 1) {
      low = 0;
      // This must be read before the block is worked on, because split() uses e(n0) for the least
      // e. A positive e here means that no block ended at this row, hence the failure 1.
      sigma = n0 == n ? 0 : -now.e(n0);
      if (sigma < 0) return 1;
      begin_block();
      for (idx steps = steps_per_row * (n0 - i0 + 1); i0 <= n0; --steps) {
        // An even limit runs out with pp = 0, so that set 0 is the current one, as give_back()
        // requires.
        if (steps == 0) {
          give_back();
          return 2;
        }
        idx more = 0;
        dlasq3(i0, n0, z, pp, dmin, sigma, low, qmax, failures, transforms, more, true, type, dmin1, dmin2,
               dn, dn1, dn2, g, tau);
        divisions += double(more);
        pp = 1 - pp;
        // The unused last e of each set holds the least of its block.
        if (pp == 0 && n0 - i0 >= 3 && (old.e(n0) <= tol2 * qmax || now.e(n0) <= tol2 * sigma)) split();
      }
    }
    return 0;
  }

  // Finds the block that ends at n0 and a first shift from Gershgorin's bound.
  void begin_block() {
    double emax = 0, qmin = qmax = now.q(n0);
    for (i0 = n0; i0 > 1 && !(now.e(i0 - 1) <= 0); --i0) {
      // Once qmin < 4 emax the bound below is negative and can only fall further, so both may stop
      // being updated.
      if (qmin >= 4 * emax) qmin = min(qmin, now.q(i0)), emax = max(emax, now.e(i0 - 1));
      qmax = max(qmax, now.q(i0 - 1) + now.e(i0 - 1));
    }
    pp = 0;
    // Deflation happens at the bottom, so a block whose least d is near the top is turned round,
    // in both sets.
    if (n0 - i0 > 1 && least_is_near_the_top()) {
      pp = 2;
      reverse(now, i0, n0);
      reverse(old, i0, n0);
    }
    // A dmin that is not positive tells dlasq4 to take -dmin as the shift. With qmin = 9 and emax
    // = 1 it is 9 - 2 * 3 * 1 = 3; with emax = 4 the bound is negative and the shift 0.
    dmin = -max(0.0, qmin - 2 * std::sqrt(qmin) * std::sqrt(emax));
  }

  bool least_is_near_the_top() const {
    // The d of a transform without shift, with nothing stored. Near the top means the first third:
    // of rows 1 to 10, row 3 passes (4 < 7) and row 4 does not (6 < 6).
    double d = now.q(i0), least = d;
    idx where = i0;
    for (idx k = i0 + 1; k <= n0; ++k) {
      d = now.q(k) * (d / (d + now.e(k - 1)));
      if (d <= least) least = d, where = k;
    }
    return (where - i0) * 2 < n0 - where && least <= 0.5 * now.q(n0);
  }

  // Goes on below the last negligible e.
  void split() {
    double emin = now.e(i0), old_emin = old.e(i0);
    qmax = now.q(i0);
    for (idx k = i0; k <= n0 - 3; ++k)
      if (old.e(k) <= tol2 * now.q(k) || now.e(k) <= tol2 * sigma) {
        // Rows above k keep the shift they have had so far; run() recovers it when it reaches
        // them.
        now.e(k) = -sigma;
        i0 = k + 1;
        qmax = 0, emin = now.e(i0), old_emin = old.e(i0);
      } else {
        qmax = max(qmax, now.q(k + 1)), emin = min(emin, now.e(k)), old_emin = min(old_emin, old.e(k));
      }
    now.e(n0) = emin, old.e(n0) = old_emin;
  }

  // Adds sigma to the eigenvalues of the block.
  void unshift() const {
    if (sigma == 0) return;
    double added = sigma;
    // A transform with the shift -sigma. For q = 1, 1, e = 1 and sigma = 1 it gives q = 2, 2.5 and
    // e = 0.5: the sum rises from 3 to 5 and the product from 1 to 5, as when 1 is added to both
    // eigenvalues.
    for (idx k = i0; k < n0; ++k) {
      const double q = now.q(k) + added, e = now.e(k);
      now.e(k) = e * (now.q(k) / q);
      now.q(k) = q;
      added = sigma + e * (added / q);
    }
    now.q(n0) += added;
  }

  void give_back() {
    // From n0 down these e are work space or ends of finished blocks, no longer part of the
    // matrix.
    for (idx k = n0; k <= n; ++k) now.e(k) = 0;
    for (unshift(); i0 > 1; unshift()) {
      // The blocks above still wait with shifts of their own, so each is found by its end mark and
      // unshifted separately.
      i0 = n0 = i0 - 1;
      sigma = -std::exchange(now.e(n0), 0);
      while (i0 > 1 && now.e(i0 - 1) > 0) --i0;
    }
    // Ascending k is needed: the elements read, 4k - 3 and 4k - 1, are not yet overwritten.
    for (idx k = 1; k <= n; ++k) z(2 * k - 1) = now.q(k), z(2 * k) = now.e(k);
  }
};

Info negative_entry(idx code) {
  first_wrong("DLASQ2", {{true, 2}});
  return code;
}

}  // namespace

void dlasq3(idx i0, idx& n0, DArray z, idx& pp, double& dmin, double& sigma, double& desig, double& qmax,
            idx& nfail, idx& iter, idx& ndiv, bool ieee, idx& ttype, double& dmin1, double& dmin2, double& dn,
            double& dn1, double& dn2, double& g, double& tau) {
  // dlasq4 tells from n0in - n0 how many values have just been deflated.
  const idx n0in = n0;
  const Set now{z, pp % 2}, next = now.other();
  if (pp != 2 || n0 - i0 < 2) deflate(i0, n0, now, sigma);
  if (n0 < i0) return;
  pp = now.pp;

  if ((dmin <= 0 || n0 < n0in) && bias * now.q(i0) < now.q(n0)) {
    for (const Set set : {now, next}) {
      reverse(set, i0, n0);
      if (n0 - i0 <= 4) set.e(n0) = set.e(i0);
    }
    dmin2 = min(dmin2, now.e(n0));
    for (const Set set : {now, next}) set.e(n0) = min(set.e(n0), min(set.e(i0), set.e(i0 + 1)));
    qmax = max(qmax, max(now.q(i0), now.q(i0 + 1)));
    // The old d belong to the other end of the block now; this makes dlasq4 answer with the shift
    // 0.
    dmin = -0.0;
  }

  dlasq4(i0, n0, z, pp, n0in, dmin, dmin1, dmin2, dn, dn1, dn2, tau, ttype, g);
  const auto count = [&] { ndiv += n0 - i0 + 2, ++iter; };
  // A transform writes only the other set, so a failed one can be repeated from the same data with
  // a smaller tau.
  for (;;) {
    dlasq5(i0, n0, z, pp, tau, sigma, dmin, dmin1, dmin2, dn, dn1, dn2, ieee, ulp);
    count();
    if (dmin >= 0 && dmin1 >= 0) break;
    if (dmin < 0 && dmin1 > 0 && next.e(n0 - 1) < tol * (sigma + dn1) && std::fabs(dn) < tol * sigma) {
      next.q(n0) = dmin = 0;  // converged, and only rounding made the last d negative
      break;
    }
    // If only the last d is negative, tau + dmin is nearly the right shift: 1 and -0.1 give just
    // under 0.9. Otherwise a quarter is tried. The type counts failures: -4 becomes -15, then -26,
    // and the third failure drops the shift.
    if (dmin < 0 && tau != 0) {
      ++nfail;
      if (ttype < -22) tau = 0;                                             // twice already
      else if (dmin1 > 0) tau = (tau + dmin) * (1 - 2 * ulp), ttype -= 11;  // in the last row only
      else tau *= 0.25, ttype -= 12;
    } else if (std::isnan(dmin) && tau != 0) {
      tau = 0;
    } else {
      // Where a zero shift has not helped either, this result is accepted as it is, and sigma
      // stays.
      dlasq6(i0, n0, z, pp, dmin, dmin1, dmin2, dn, dn1, dn2);
      count();
      tau = 0;
      break;
    }
  }
  accumulate(sigma, desig, tau);
}

Info dqds(idx n, DArray z, idx steps_per_row) {
  if (Info bad = first_wrong("DLASQ2", {size(n, 1)})) return bad;
  if (n <= 1) return n == 1 && z(1) < 0 ? negative_entry(-201) : Info(0);
  if (n == 2) {
    if (z(2) < 0 || z(3) < 0) return negative_entry(-2);
    if (z(3) > z(1)) std::swap(z(1), z(3));
    z(5) = z(1) + z(2) + z(3);
    solve_pair(z(1), z(2), z(3));
    z(2) = z(3);
    z(6) = z(2) + z(1);
    return 0;
  }

  z(2 * n) = 0;
  double sum_q = 0, sum_e = 0;
  for (idx k = 1; k < 2 * n; ++k) {
    // The code tells the entry: a negative z(4) gives -204.
    if (z(k) < 0) return negative_entry(-200 - k);
    (k % 2 ? sum_q : sum_e) += z(k);
  }
  if (sum_e == 0) {
    for (idx k = 2; k <= n; ++k) z(k) = z(2 * k - 1);
    dlasrt('D', n, z);
    z(2 * n - 1) = sum_q;
    return 0;
  }

  // Descending k keeps entries from being overwritten before they move. z(2), which is e(1), goes
  // to z(3), and z(3), which is q(2), to z(5); the even places become set 1.
  for (idx k = 2 * n; k >= 1; --k) z(2 * k - 1) = z(k), z(2 * k) = 0;
  Iteration iteration{z, n};
  if (Info failure = iteration.run(steps_per_row)) return failure;
  for (idx k = 2; k <= n; ++k) z(k) = iteration.now.q(k);
  dlasrt('D', n, z);
  double sum = 0;
  // The values are descending, so this adds the smallest first. The result can be compared with
  // the trace stored before it.
  for (idx k = n; k >= 1; --k) sum += z(k);
  z(2 * n + 1) = sum_q + sum_e;
  z(2 * n + 2) = sum;
  z(2 * n + 3) = double(iteration.transforms);
  z(2 * n + 4) = iteration.divisions / (double(n) * double(n));
  z(2 * n + 5) = 100 * double(iteration.failures) / double(iteration.transforms);
  return 0;
}

Info dlasq2(idx n, DArray z) { return dqds(n, z, 100); }

Info dlasq1(idx n, DArray d, DArray e, DArray work) {
  if (Info bad = first_wrong("DLASQ1", {size(n, 2)})) return bad;
  if (n == 2) {
    dlas2(d(1), e(1), d(2), d(2), d(1));
    return 0;
  }
  Largest largest;
  for (idx k = 1; k < n; ++k) largest.take(std::fabs(e(k)));
  // Must be decided before the d enter the maximum. It also covers n = 1.
  const bool diagonal = largest.value == 0;
  for (idx k = 1; k <= n; ++k) {
    d(k) = std::fabs(d(k));
    largest.take(d(k));
  }
  if (diagonal) return dlasrt('D', n, d);
  if (!std::isfinite(largest.value)) {
    xdlaset('A', n, 1, NAN, NAN, {d.p, n});
    return 0;
  }

  // As large as the squares may be, so that the fewest of them underflow.
  const IntoRange scale(largest.value, 0x1p485, 0x1p485);
  for (idx k = 1; k <= n; ++k) work(2 * k - 1) = d(k), work(2 * k) = k < n ? e(k) : 0;
  scale.apply(2 * n, work);
  // Entries up to 2^485 have squares up to 2^970, which leaves room for sums below the overflow
  // limit near 2^1024.
  for (idx k = 1; k < 2 * n; ++k) work(k) *= work(k);
  const Info info = dlasq2(n, work);
  const auto take_roots = [&](idx count, CVec squares, DArray roots) {
    for (idx k = 1; k <= count; ++k) roots(k) = std::sqrt(squares(k));
    scale.undo(count, roots);
  };
  if (info == 0) take_roots(n, work, d);
  // The unfinished array has q at the odd and e at the even places, hence the stride 2; d and e
  // then hold a bidiagonal matrix with the singular values still sought.
  if (info == 2) take_roots(n, {&work(1), 2}, d), take_roots(n - 1, {&work(2), 2}, e);
  return info;
}

}  // namespace lapack
