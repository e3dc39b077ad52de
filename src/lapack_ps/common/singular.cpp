// A root of the secular equation is measured from its nearer pole, the origin: sigma = d(origin) + tau. Then
// d(j) - sigma = (d(j) - d(origin)) - tau keeps its relative accuracy however near the root lies to the pole,
// and with it the singular vectors keep their orthogonality. Each step replaces the sums psi, over the poles
// to the left, and phi, over those to the right, by one or two poles with the same value and slope, and
// solves that equation in sigma^2; a bracket catches the steps that go astray.
//
// The sums run towards the origin, small terms first, in the same order in every set.
#include "lapack_ps/singular.hpp"
#include "blas/kernel/common/lanes.hpp"
#include "lapack/base/few_poles.hpp"
#include "lapack/base/machine.hpp"

namespace {

using lapack::Info;
constexpr int W = Set::lanes;
constexpr bool FusedSums = W == 8;
using lapack::eps;
constexpr idx MostSteps = 400;

INLINE double square(double x) { return x * x; }
INLINE double abs(double x) { return __builtin_fabs(x); }

struct Sum {
  double value, slope;
};

struct Equation {
  idx n;
  CArray d, z;
  DArray delta, sum;
  double inverse_rho;
  double sigma = 0, tau = 0;
  Sum psi{}, phi{};
  double w = 0, error = 0;  // the function at sigma, and a bound of its rounding error in units of eps
  idx origin = 0;
  double farthest = 0;  // the largest tau since delta was formed

  double q(idx j) const { return delta(j) * sum(j); }
  double term(idx j) const { return square(z(j)) / q(j); }
  bool converged() const { return abs(w) <= eps * error; }

  void place(idx nearer_pole, double offset) {
    const double pole = d(nearer_pole);
    origin = nearer_pole, farthest = abs(offset);
    sigma = pole + offset, tau = offset;
    for (idx j = 1; j <= n; ++j) {
      const double here = d(j);
      delta(j) = (here - pole) - offset, sum(j) = (here + pole) + offset;
    }
  }
  // Beside a much smaller tau, rounding errors as large as those of the first would be left in delta.
  // A step from far away can end on the pole itself, where the function is infinite.
  void advance(double eta) {
    if (tau + eta == 0) eta *= 1 - 0x1p-40;
    sigma += eta, tau += eta;
    farthest = farthest > abs(tau) ? farthest : abs(tau);
    if (abs(tau) < 0x1p-6 * farthest) return place(origin, tau);
    for (idx j = 1; j <= n; ++j) delta(j) -= eta, sum(j) += eta;
  }

  // take(z(j), z(j) / q(j)), or with z(j)^2 above the line, for `count` poles from the left or right end.
  template <Side side, bool squared, class Take>
  INLINE void each_quotient(idx count, Take take) const {
    idx done = 0;
    for (; done + W <= count; done += W) {
      const idx j = side == Left ? done + 1 : n - done - W + 1;
      const V<W> weights = load<W>(&z(j));
      const V<W> t = (squared ? weights * weights : weights) / (load<W>(&delta(j)) * load<W>(&sum(j)));
#pragma clang loop unroll(full)
      for (int i = 0; i < W; ++i) {
        const int lane = side == Left ? i : W - 1 - i;
        take(z(j + lane), t[lane]);
      }
    }
#pragma clang loop vectorize(disable)
    for (; done < count; ++done) {
      const idx j = side == Left ? done + 1 : n - done;
      take(z(j), squared ? term(j) : z(j) / q(j));
    }
  }
  template <Side side>
  double terms(idx count) const {
    double total = 0;
    each_quotient<side, true>(count, [&](double, double t) INLINED { total += t; });
    return total;
  }
  // Adds each partial sum to `error`.
  template <Side side>
  Sum with_slope(idx count) {
    double value = 0, slope = 0, partial_sums = error;
    each_quotient<side, false>(count, [&](double weight, double t) INLINED {
      value = madd<FusedSums>(weight, t, value);
      slope = madd<FusedSums>(t, t, slope);
      partial_sums += value;
    });
    error = partial_sums;
    return {value, slope};
  }
  void sum_up(idx left, idx right) {
    error = 0;
    psi = with_slope<Left>(left);
    error = abs(error);
    phi = with_slope<Right>(right);
  }
};

// From here on nothing may be divided before the test that guards it.
#pragma clang fp exceptions(maytrap)

INLINE double root(double x) { return __builtin_sqrt(x); }
INLINE double discriminant(double a, double b, double c) { return root(abs(madd(a, a, -(4 * b * c)))); }
// The roots (a -+ sqrt(a^2 - 4bc)) / 2c of c x^2 - a x + b.
INLINE double minus_root(double a, double b, double c) {
  return a > 0 ? (b + b) / (a + discriminant(a, b, c)) : (a - discriminant(a, b, c)) / (c + c);
}
INLINE double plus_root(double a, double b, double c) {
  return a < 0 ? (b + b) / (a - discriminant(a, b, c)) : (a + discriminant(a, b, c)) / (c + c);
}
// How x changes when its square changes by e.
INLINE double change_of(double x, double e) { return e / (root(abs(madd(x, x, e))) + x); }

Info largest_root(Equation& f, double rho) {
  const idx n = f.n;
  const double last = f.d(n), before = f.d(n - 1), zz = square(f.z(n)), zz_before = square(f.z(n - 1));
  f.place(n, change_of(last, 0.5 * rho));
  const double rest = f.terms<Left>(n - 2) + f.inverse_rho;
  const double top = root(madd(last, last, rho)), farthest = rho / (last + top);
  if ((rest + f.term(n - 1)) + f.term(n) <= 0 &&
      rest <= zz_before / ((before + top) * ((last - before) + farthest)) + zz / rho) {
    f.place(n, farthest);
  } else {
    const double gap = (last - before) * (last + before);
    const double a = madd(-rest, gap, zz_before) + zz, b = zz * gap;
    f.place(n, change_of(last, a < 0 ? (b + b) / (discriminant(a, -b, rest) - a) : plus_root(a, -b, rest)));
  }

  for (idx step = 2; step <= MostSteps; ++step) {
    f.sum_up(n - 1, 0);
    const double qa = f.q(n - 1), qb = f.q(n), t = f.z(n) / qb;
    f.phi = {f.z(n) * t, t * t};
    f.error = (madd(8.0, -f.phi.value - f.psi.value, f.error) - f.phi.value) + f.inverse_rho;
    const double w = f.w = (f.inverse_rho + f.phi.value) + f.psi.value, slope = f.psi.slope + f.phi.slope;
    if (f.converged()) return 0;

    const double c = madd(-qb, f.phi.slope, madd(-qa, f.psi.slope, w));
    const double a = madd(qb + qa, w, -(slope * (qa * qb))), b = (qa * qb) * w;
    double eta = step > 2 ? plus_root(a, b, c) : c == 0 ? rho - square(f.sigma) : plus_root(a, b, abs(c));
    if (w * eta > 0) eta = -(w / slope);  // the wrong way: Newton's step
    if (step == 2 && eta - qb > rho) eta = qb + rho;
    if (step > 2 && eta - qb <= 0) eta *= 0.5;
    f.advance(change_of(f.sigma, eta));
  }
  return 1;
}

// The root between d(i) and d(i+1).
class InnerRoot {
 public:
  InnerRoot(Equation& f, idx i) : f(f), i(i), gap((f.d(i + 1) - f.d(i)) * (f.d(i + 1) + f.d(i))) {}

  Info find() {
    guess();
    const double others = evaluate();
    bool three_poles = (left ? others < 0 : others > 0) && k != 1 && k != f.n;
    for (idx step = 2; step <= MostSteps; ++step) {
      if (f.converged()) return 0;
      const double w = f.w;
      if (w <= 0) lower = max(lower, f.tau);
      else upper = min(upper, f.tau);
      double eta;
      if (three_poles && three_pole_step(step, eta) != 0) three_poles = false;
      if (!three_poles) eta = two_pole_step();
      f.advance(bracketed(change_of(f.sigma, w * eta >= 0 ? -(w / slope) : eta)));
      evaluate();
      // The other model takes over when a step gains less than a digit without crossing the root.
      if (step == 2) middle_way = (left ? -f.w : f.w) > abs(w) / 10;
      else if (f.w * w > 0 && abs(f.w) > abs(w) / 10) middle_way = !middle_way;
    }
    return 1;
  }

 private:
  // The sign in the middle tells the nearer pole. The guess takes all but two terms for constant.
  void guess() {
    const double low = f.d(i), high = f.d(i + 1), zz_low = square(f.z(i)), zz_high = square(f.z(i + 1));
    const double middle = root((low * low + high * high) * 0.5), half = 0.5 * gap / (low + middle);
    f.place(i, half);
    const double c = (f.inverse_rho + f.terms<Left>(i - 1)) + f.terms<Right>(f.n - i - 1);
    left = (c + f.term(i)) + f.term(i + 1) > 0;
    if (left) {
      k = i, lower = 0, upper = half;
      const double tiny = root(eps);
      geometric = low <= tiny * high && abs(f.z(i)) <= tiny && low > 0;
      f.place(k, geometric ? min(10 * low, upper)
                           : change_of(low, minus_root(madd(c, gap, zz_low) + zz_high, zz_low * gap, c)));
    } else {
      k = i + 1, lower = -(0.5 * gap / (high + middle)), upper = 0;
      const double a = madd(c, gap, -zz_low) - zz_high, b = zz_high * gap;
      f.place(k, change_of(high, -plus_root(a, -b, c)));
    }
  }

  // Returns the function without the term of the origin.
  double evaluate() {
    f.sum_up(k - 1, f.n - k);
    const double others = (f.inverse_rho + f.phi.value) + f.psi.value, t = f.z(k) / f.q(k), own = f.z(k) * t;
    slope = madd(t, t, f.psi.slope + f.phi.slope);
    f.w = others + own;
    f.error = madd(3.0, abs(own), madd(8.0, f.phi.value - f.psi.value, f.error) + 2 * f.inverse_rho);
    return others;
  }

  // Either the origin keeps its own weight, or each of the two poles takes the slope of its side.
  double two_pole_step() const {
    const double w = f.w, qi = f.q(i), qp = f.q(i + 1), far = left ? qp : qi, own = square(f.z(k) / f.q(k));
    const double dpsi = f.psi.slope + (left ? own : 0), dphi = f.phi.slope + (left ? 0 : own);
    const double c =
        middle_way ? madd(-qp, dphi, madd(-qi, dpsi, w)) : madd(left ? gap : -gap, own, madd(-far, slope, w));
    const double a = madd(qi + qp, w, -(slope * (qi * qp))), b = (qi * qp) * w;
    if (c != 0) return minus_root(a, b, c);
    if (a != 0) return b / a;
    return b / (middle_way ? square(qi) * dpsi + square(qp) * dphi
                           : square(f.z(k)) + square(far) * (f.psi.slope + f.phi.slope));
  }

  // With the origin and both its neighbours. The one behind it keeps its weight, unless `middle_way`.
  Info three_pole_step(idx step, double& eta) const {
    const double qm = f.q(k - 1), qn = f.q(k + 1), dpsi = f.psi.slope, dphi = f.phi.slope;
    const double others = (f.psi.value + f.inverse_rho) + f.phi.value;
    const double poles[]{qm, f.q(k), qn};
    double weights[]{square(qm) * dpsi, square(f.z(k)), square(qn) * dphi};
    double c = madd(-qn, dphi, madd(-qm, dpsi, others));
    if (!middle_way) {
      const idx behind = left ? k - 1 : k + 1, ahead = left ? k + 1 : k - 1;
      const double own = square(f.z(behind) / f.q(behind)), side = left ? dpsi : dphi;
      const double span = (f.d(behind) - f.d(ahead)) * (f.d(behind) + f.d(ahead));
      c = madd(-span, own, madd(-f.q(ahead), dpsi + dphi, others));
      weights[behind - k + 1] = square(f.z(behind));
      if (!(side < own)) weights[ahead - k + 1] = square(f.q(ahead)) * ((side - own) + (left ? dphi : dpsi));
    }
    return lapack::dlaed6(step, left, c, poles, weights, f.w, eta);
  }

  double bracketed(double eta) const {
    if (!(f.tau + eta > upper || f.tau + eta < lower)) return eta;
    const double end = f.w < 0 ? upper : lower;
    if (geometric && (f.w < 0 ? f.tau : lower) > 0) return root(f.tau * end) - f.tau;
    return (end - f.tau) * 0.5;
  }

  Equation& f;
  const idx i;
  const double gap;  // between the squares of the two poles
  idx k = 0;         // the origin
  bool left = false, middle_way = false;
  bool geometric = false;  // beside a tiny pole the bracket is halved in its exponent
  double lower = 0, upper = 0, slope = 0;
};

Info dlasd4(idx n, idx i, CArray d, CArray z, DArray delta, double rho, double& sigma, DArray sum) {
  if (n <= 0) return 0;
  if (n == 1) {
    sigma = root(madd(d(1), d(1), rho * z(1) * z(1)));
    delta(1) = sum(1) = 1;
    return 0;
  }
  if (n == 2) {
    lapack::dlasd5(i, d, z, delta, rho, sigma, sum);
    return 0;
  }
  Equation f{n, d, z, delta, sum, 1 / rho};
  const Info info = i == n ? largest_root(f, rho) : InnerRoot(f, i).find();
  sigma = f.sigma;
  return info;
}

#pragma clang fp exceptions(ignore)

// Each root is paired with the pole on its side away from row i, so that every factor is below 1.
void squared_weights(idx k, idx first, idx last, CArray d, CMat delta, CMat sum, DArray w) {
  const auto take = [&](idx j, double pole, idx from, idx to) {
    for (idx i = from; i <= to; ++i) w(i) *= delta(i, j) * sum(i, j) / (d(i) - pole) / (d(i) + pole);
  };
  for (idx i = first; i <= last; ++i) w(i) = delta(i, k) * sum(i, k);
  for (idx j = 1; j < k; ++j) take(j, d(j + 1), first, min(j, last)), take(j, d(j), max(j + 1, first), last);
}

void weigh_by_root(idx j, idx first, idx last, CArray d, CArray delta, CArray sum, DArray w) {
  const auto take = [&, pole = d(j)](idx from, idx to) {
    for (idx i = from; i <= to; ++i) w(i) = w(i) * delta(i) * sum(i) / (d(i) - pole) / (d(i) + pole);
  };
  take(first, min(j - 1, last)), take(max(j + 1, first), last);
  if (first <= j && j <= last) w(j) = w(j) * delta(j) * sum(j);
}

void vectors_of_root(idx k, CArray d, CArray z, DArray delta, DArray sum) {
  for (idx i = 1; i <= k; ++i) {
    const double right = z(i) / delta(i) / sum(i);
    delta(i) = d(i) * right, sum(i) = right;
  }
  delta(1) = -1;
}

void vector_from_gaps(Side side, idx k, idx j, CArray d, CArray z, double sigma, double difl, double difr,
                      DArray x) {
  const auto part = [&](idx from, idx to, double pole, double gap) {
    for (idx i = from; i <= to; ++i) {
      const double distance = (d(i) - pole) - gap;  // 0 only where z is
      x(i) = z(i) / (distance + double(distance == 0)) / (d(i) + sigma);
    }
  };
  part(1, j, d(j), difl);
  if (j < k) part(j + 1, k, d(j + 1), difr);
  if (side == Right) return;
  for (idx i = 2; i <= k; ++i) x(i) *= d(i);
  x(1) = -1;
}

void divide_by(idx n, double divisor, DArray x) {
  for (idx i = 1; i <= n; ++i) x(i) /= divisor;
}

}  // namespace

constinit const lapack::ps::Singular lapack::ps::SET::singular{
    ::dlasd4, ::squared_weights, ::weigh_by_root, ::vectors_of_root, ::vector_from_gaps, ::divide_by};
