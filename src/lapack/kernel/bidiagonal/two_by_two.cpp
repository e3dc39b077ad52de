// The singular values of [f g; 0 h] have the product |f h|, and their sum and difference are the lengths of
// (|f| + |h|, g) and (|f| - |h|, g). All is formed from quotients by the largest entry, so nothing overflows,
// and from sums of positive terms, so the small value is as accurate as the large one.
#include <cmath>
#include <utility>

#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"

namespace lapack {
namespace {

struct Decomposition {
  double small, large;
  double cl, sl, cr, sr;
};

// For |f| >= |h|; the values come without their signs.
Decomposition decompose(double f, double g, double h) {
  const double fa = std::fabs(f), ga = std::fabs(g), ha = std::fabs(h);
  if (ga == 0) return {ha, fa, 1, 0, 1, 0};
  if (ga > fa && fa / ga < eps) return {ha > 1 ? fa / (ga / ha) : fa / ga * ha, ga, 1, h / g, f / g, 1};

  const double d = fa - ha, l = d == fa ? 1 : d / fa;  // f may be infinite
  const double m = g / f, mm = m * m, t = 2 - l;
  const double sum = std::sqrt(t * t + mm), difference = l == 0 ? std::fabs(m) : std::sqrt(l * l + mm);
  const double a = 0.5 * (sum + difference);
  const double twice_tangent = mm != 0  ? (m / (sum + t) + m / (difference + l)) * (1 + a)
                               : l == 0 ? sign(2, f) * sign(1, g)
                                        : g / sign(d, f) + m / t;
  const double length = std::sqrt(square(twice_tangent) + 4), cr = 2 / length, sr = twice_tangent / length;
  return {ha / a, fa * a, (cr + sr * m) / a, h / f * sr / a, cr, sr};
}

}  // namespace

void dlas2(double f, double g, double h, double& ssmin, double& ssmax) {
  double least = std::fabs(f), most = std::fabs(h);
  if (least > most) std::swap(least, most);
  g = std::fabs(g);
  if (least == 0) {
    if (g > most) std::swap(g, most);
    ssmin = 0;
    ssmax = most == 0 ? g : most * std::sqrt(1 + square(g / most));
    return;
  }
  const double sum = 1 + least / most, difference = (most - least) / most;
  if (g < most) {
    const double gg = square(g / most);
    const double c = 2 / (std::sqrt(sum * sum + gg) + std::sqrt(difference * difference + gg));
    ssmin = least * c;
    ssmax = most / c;
  } else if (const double u = most / g; u == 0) {  // the small value need not underflow as well
    ssmin = least * most / g;
    ssmax = g;
  } else {
    const double c = 1 / (std::sqrt(1 + square(sum * u)) + std::sqrt(1 + square(difference * u)));
    ssmin = 2 * (least * c * u);
    ssmax = g / (c + c);
  }
}

void dlasv2(double f, double g, double h, double& ssmin, double& ssmax, double& snr, double& csr, double& snl,
            double& csl) {
  const bool exchanged = std::fabs(h) > std::fabs(f);
  const Decomposition x = exchanged ? decompose(h, g, f) : decompose(f, g, h);
  if (exchanged) csl = x.sr, snl = x.cr, csr = x.sl, snr = x.cl;
  else csl = x.cl, snl = x.sl, csr = x.cr, snr = x.sr;

  // The largest entry gives the sign of the large value, the determinant that of the small one.
  const auto signs = [](double a, double b, double c) { return sign(1, a) * sign(1, b) * sign(1, c); };
  const double large = std::fabs(g) > std::fabs(exchanged ? h : f) ? signs(snr, csl, g)
                       : exchanged                                 ? signs(snr, snl, h)
                                                                   : signs(csr, csl, f);
  ssmax = sign(x.large, large);
  ssmin = x.small == 0 ? x.small : sign(x.small, signs(large, f, h));
}

}  // namespace lapack
