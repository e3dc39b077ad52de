// A good shift lies just below the least eigenvalue. Where the least d came at the bottom of the block, the
// eigenvector is nearly a unit vector, and the products of the quotients e(k) / q(k) upwards from there
// estimate the squares of its other entries: they bound how far the eigenvalue lies below that d. Where they
// do not decay, there is no estimate and the last shift is used again.
#include <cmath>
#include <optional>

#include "lapack/kernel/bidiagonal/dqds.hpp"

namespace lapack {
namespace {

using Estimate = std::optional<double>;
constexpr double third = 0.333, too_spread = 0.563, margin = 1.05;

struct Shifts {
  idx i0, n0;
  QdSet<const double> now;
  double dmin, dmin1, dmin2, dn, dn1, dn2;
  idx& type;

  // `sum` plus the products from row k upwards, until they are a hundredth of it or it exceeds `enough`.
  Estimate spread(idx k, double sum, double enough, bool last_two_small = true) const {
    double term = now.e(k) / now.q(k);
    sum += term;
    while (--k >= i0 && term != 0) {
      const double previous = term;
      if (now.e(k) > now.q(k)) return {};
      term *= now.e(k) / now.q(k);
      sum += term;
      if (100 * (last_two_small ? max(term, previous) : term) < sum || enough < sum) break;
    }
    return margin * sum;
  }
  bool grows(idx k) const { return now.e(k) > now.q(k); }

  // The bound from the residual of the Rayleigh quotient.
  Estimate below(double d, Estimate spread) const {
    if (!spread) return {};
    return *spread < too_spread ? d * (1 - std::sqrt(*spread)) / (1 + *spread) : 0.25 * dmin;
  }

  // The last two d are the least: from the gaps between the last three eigenvalues.
  double from_gaps() const {
    const double b1 = std::sqrt(now.q(n0)) * std::sqrt(now.e(n0 - 1));
    const double b2 = std::sqrt(now.q(n0 - 1)) * std::sqrt(now.e(n0 - 2)), a = now.q(n0 - 1) + now.e(n0 - 1);
    const double gap2 = dmin2 - a - 0.25 * dmin2;
    const double gap1 = a - dn - (gap2 > 0 && gap2 > b2 ? b2 / gap2 * b2 : b1 + b2);
    if (gap1 > 0 && gap1 > b1) {
      type = -2;
      return max(dn - b1 / gap1 * b1, 0.5 * dmin);
    }
    double shift = dn > b1 ? dn - b1 : 0;
    if (a > b1 + b2) shift = min(shift, a - (b1 + b2));
    type = -3;
    return max(shift, third * dmin);
  }

  Estimate none_deflated(double& g) const {
    if (dmin == dn && dmin1 == dn1) return from_gaps();
    const auto old = now.other();
    if (dmin == dn || dmin == dn1) {
      type = -4;
      if (dmin == dn) return grows(n0 - 1) ? Estimate{} : below(dn, spread(n0 - 1, 0, too_spread));
      if (old.e(n0 - 1) > old.q(n0) || grows(n0 - 2)) return {};
      return below(dn1, spread(n0 - 2, old.e(n0 - 1) / old.q(n0), too_spread));
    }
    if (dmin == dn2) {
      type = -5;
      if (old.e(n0 - 2) > old.q(n0 - 1) || old.e(n0 - 1) > old.q(n0)) return {};
      const double lower = old.e(n0 - 2) / old.q(n0 - 1) * (1 + old.e(n0 - 1) / old.q(n0));
      return below(dn2, n0 - i0 > 2 ? spread(n0 - 3, lower, too_spread) : lower);
    }
    // Nothing is known: a share of dmin that grows while it succeeds, and is small after it failed.
    g = type == -6 ? g + third * (1 - g) : type == -18 ? 0.08325 : 0.25;
    type = -6;
    return g * dmin;
  }

  // After a deflation d is the least of what is left, and `next` estimates the eigenvalue above it.
  Estimate refined(double d, double next, bool after_one) const {
    if (grows(n0 - 1)) return {};
    const Estimate squares = spread(n0 - 1, 0, INFINITY, after_one);
    if (!squares) return {};
    const double b = std::sqrt(*squares), a = d / (1 + b * b), gap = next - a;
    if (gap > 0 && gap > b * a) return max(third * d, a * (1 - 1.01 * a * (b / gap) * b));
    if (after_one) type = -8;
    return max(third * d, a * (1 - 1.01 * b));
  }

  Estimate one_deflated() const {
    if (dmin1 == dn1 && dmin2 == dn2) {
      type = -7;
      return refined(dmin1, 0.5 * dmin2, true);
    }
    type = -9;
    return (dmin1 == dn1 ? 0.5 : 0.25) * dmin1;
  }

  Estimate two_deflated() const {
    if (!(dmin2 == dn2 && 2 * now.e(n0 - 1) < now.q(n0 - 1))) {
      type = -11;
      return 0.25 * dmin2;
    }
    const double e = now.e(n0 - 2);
    type = -10;
    return refined(dmin2, now.q(n0 - 1) + e - std::sqrt(now.q(n0 - 2)) * std::sqrt(e), false);
  }
};

}  // namespace

void dlasq4(idx i0, idx n0, CArray z, idx pp, idx n0in, double dmin, double dmin1, double dmin2, double dn,
            double dn1, double dn2, double& tau, idx& ttype, double& g) {
  if (n0 < i0) return;
  const Shifts shifts{i0, n0, {z, pp}, dmin, dmin1, dmin2, dn, dn1, dn2, ttype};
  if (dmin <= 0) tau = -dmin, ttype = -1;
  else if (n0in == n0) tau = shifts.none_deflated(g).value_or(tau);
  else if (n0in == n0 + 1) tau = shifts.one_deflated().value_or(tau);
  else if (n0in == n0 + 2) tau = shifts.two_deflated().value_or(tau);
  else tau = 0, ttype = -12;
}

}  // namespace lapack
