#include "lapack/base/machine.hpp"
#include "lapack/kernel/bidiagonal/dqds.hpp"

namespace lapack {
namespace {

// How a row forms its two products with q(k+1) / q'(k).
enum Variant {
  Fast,      // one quotient, which may overflow once the shift has failed
  Careful,   // two quotients, neither of which can
  Stopping,  // the same, and it goes no further than a negative d
  Guarded,   // one quotient where it is in range, and no division by 0
};

struct Transform {
  QdSet<double> from, to;
  double tau, d, dmin, emin;

  Transform(QdSet<double> from, idx i0, double tau)
      : from(from), to(from.other()), tau(tau), d(from.q(i0) - tau), dmin(d), emin(from.q(i0 + 1)) {}

  template <Variant variant>
  INLINE bool row(idx k) {
    const double e = from.e(k), next = from.q(k + 1), q = d + e;
    to.q(k) = q;
    if (variant == Stopping && d < 0) return false;
    if (variant == Guarded && q == 0) {
      to.e(k) = emin = 0;
      dmin = d = next;
    } else if (variant == Fast ||
               (variant == Guarded && safe_minimum * next < q && safe_minimum * q < next)) {
      const double quotient = next / q;
      d = d * quotient - tau;
      to.e(k) = e * quotient;
    } else {
      d = next * (d / q) - tau;
      to.e(k) = next * (e / q);
    }
    return true;
  }
  // In this order a NaN stays, and tells the caller that the shift failed.
  INLINE void take_d() { dmin = min(d, dmin); }

  template <Variant variant, bool flushes = false>
  INLINE bool rows(idx first, idx last, double negligible = 0) {
    for (idx k = first; k <= last; ++k) {
      if (!row<variant>(k)) return false;
      if (flushes && d < negligible) d = 0;
      take_d();
      emin = min(emin, to.e(k));
    }
    return true;
  }

  // The two rows whose d the next shift is made from.
  template <Variant variant>
  INLINE void last_rows(idx n0, double& dmin1, double& dmin2, double& dn, double& dn1, double& dn2) {
    dn2 = d, dmin2 = dmin;
    if (!row<variant>(n0 - 2)) return;
    take_d();
    dn1 = d, dmin1 = dmin;
    if (!row<variant>(n0 - 1)) return;
    take_d();
    to.q(n0) = dn = d;
    to.e(n0) = emin;
  }
};

}  // namespace

void dlasq5(idx i0, idx n0, DArray z, idx pp, double& tau, double sigma, double& dmin, double& dmin1,
            double& dmin2, double& dn, double& dn1, double& dn2, bool ieee, double eps) {
  if (n0 - i0 < 2) return;
  const double negligible = eps * (sigma + tau);
  if (tau < 0.5 * negligible) tau = 0;
  Transform t({z, pp}, i0, tau);
  dmin1 = -t.from.q(i0);
  if (ieee) {
    if (tau == 0) t.rows<Fast, true>(i0, n0 - 3, negligible);
    else t.rows<Fast>(i0, n0 - 3);
    t.last_rows<Careful>(n0, dmin1, dmin2, dn, dn1, dn2);
  } else if (tau == 0 ? t.rows<Stopping, true>(i0, n0 - 3, negligible) : t.rows<Stopping>(i0, n0 - 3)) {
    t.last_rows<Stopping>(n0, dmin1, dmin2, dn, dn1, dn2);
  }
  dmin = t.dmin;
}

void dlasq6(idx i0, idx n0, DArray z, idx pp, double& dmin, double& dmin1, double& dmin2, double& dn,
            double& dn1, double& dn2) {
  if (n0 - i0 < 2) return;
  Transform t({z, pp}, i0, 0);
  t.rows<Guarded>(i0, n0 - 3);
  t.last_rows<Guarded>(n0, dmin1, dmin2, dn, dn1, dn2);
  dmin = t.dmin;
}

}  // namespace lapack
