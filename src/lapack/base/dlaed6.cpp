// A root of f(x) = rho + sum z(i) / (d(i) - x) with three poles, by the scheme of Gragg, Thornton and Warner:
// each step takes the root of the function with the two enclosing poles that has the same f, f' and f'', and
// converges cubically. f is evaluated as f(0) + x sum z(i) / (d(i) (d(i) - x)), which is accurate near 0.
#include "lapack/base/few_poles.hpp"
#include "lapack/base/machine.hpp"

namespace lapack {
namespace {

using std::fabs;

double scaled_root(double a, double b, double c) {
  const double largest = max(max(fabs(a), fabs(b)), fabs(c));
  return root_between_poles(a / largest, b / largest, c / largest);
}

struct ThreePoles {
  double d[3], z[3], at_zero;
  int left;  // the root lies between the poles `left` and `left + 1`
  double low, high;

  void narrow(double x, double f) { (f <= 0 ? low : high) = x; }
  double inside(double x) const { return x < low || x > high ? (low + high) * 0.5 : x; }
  bool is_pole(double x) const { return x == d[0] || x == d[1] || x == d[2]; }

  // The root with the far pole's term frozen at the middle of the interval; 0 if that is no better.
  double guess(double rho) {
    const int i = left, j = left + 1, far = left == 1 ? 0 : 2, end = 2 - far;
    const double c = rho + z[far] / ((d[far] - d[1]) - (d[end] - d[1]) * 0.5);
    const double x =
        inside(scaled_root((d[i] + d[j]) * c + z[i] + z[j], d[i] * c * d[j] + z[i] * d[j] + d[i] * z[j], c));
    if (is_pole(x)) return 0;
    double f = at_zero;
    for (int k = 0; k < 3; ++k) f += z[k] * x / (d[k] * (d[k] - x));
    narrow(x, f);
    return fabs(f) >= fabs(at_zero) ? 0 : x;
  }

  struct Value {
    double f, slope = 0, half_curvature = 0, error = 0;
  };
  Value at(double x) const {
    Value v{0};
    for (int k = 0; k < 3; ++k) {
      const double r = 1 / (d[k] - x), a = z[k] * r, t = a / d[k];
      v.f += t, v.error += fabs(t), v.slope += a * r, v.half_curvature += a * r * r;
    }
    v.f = at_zero + x * v.f;
    v.error = 8 * (fabs(at_zero) + fabs(x) * v.error) + fabs(x) * v.slope;
    return v;
  }

  bool iterate(double& x) {
    Value v = at(x);
    if (v.f == 0) return true;
    for (int pass = 0; pass < 49; ++pass) {
      narrow(x, v.f);
      const double t1 = d[left] - x, t2 = d[left + 1] - x;
      double step = scaled_root((t1 + t2) * v.f - t1 * t2 * v.slope, t1 * t2 * v.f,
                                v.f - (t1 + t2) * v.slope + t1 * t2 * v.half_curvature);
      if (v.f * step >= 0) step = -v.f / v.slope;
      x = inside(x + step);
      if (is_pole(x)) return true;
      v = at(x);
      if (fabs(v.f) <= eps * v.error) return true;
    }
    return false;
  }
};

}  // namespace

Info dlaed6(idx iteration, bool right, double rho, CArray d, CArray z, double at_zero, double& tau) {
  ThreePoles f{{d(1), d(2), d(3)}, {z(1), z(2), z(3)}, at_zero, right, d(1 + right), d(2 + right)};
  (at_zero < 0 ? f.low : f.high) = 0;
  double x = iteration == 2 ? f.guess(rho) : 0;

  // The cube of the distance to a pole must not underflow.
  constexpr double Near = dlamch('A'), Up = dlamch('I');
  const double distance = min(fabs(f.d[f.left] - x), fabs(f.d[f.left + 1] - x));
  const double factor = distance <= Near * Near ? Up * Up : distance <= Near ? Up : 1;
  for (int k = 0; k < 3; ++k) f.d[k] *= factor, f.z[k] *= factor;
  x *= factor, f.low *= factor, f.high *= factor;

  const bool converged = f.iterate(x);
  tau = x / factor;
  return !converged;
}

}  // namespace lapack
