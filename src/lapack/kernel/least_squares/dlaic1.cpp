// Incremental condition estimation. With alpha = x'w, the best (s, c) is an eigenvector of
//
//     diag(sest^2, 0) + (alpha, gamma)' (alpha, gamma),
//
// and sestpr^2 its eigenvalue: a root of a secular equation with two poles, which is solved from the nearer
// pole. Before that come the cases in which one of sest, alpha and gamma is negligible.
#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/least_squares/least_squares.hpp"

namespace lapack {
namespace {

using std::abs, std::sqrt;

struct Estimate {
  double value, s, c;
};

Estimate along(double value, double s, double c) {
  const double length = sqrt(s * s + c * c);
  return {value, s / length, c / length};
}

// The length and the direction of (x, y), which is not zero.
Estimate polar(double x, double y) {
  const double larger = max(abs(x), abs(y)), s = x / larger, c = y / larger;
  return along(larger * sqrt(s * s + c * c), s, c);
}

Estimate largest(double sest, double alpha, double gamma) {
  if (sest == 0) return alpha == 0 && gamma == 0 ? Estimate{0, 0, 1} : polar(alpha, gamma);
  if (abs(gamma) <= eps * sest) return {polar(sest, alpha).value, 1, 0};
  if (abs(alpha) <= eps * sest) return abs(gamma) <= sest ? Estimate{sest, 1, 0} : Estimate{abs(gamma), 0, 1};
  if (sest <= eps * abs(alpha) || sest <= eps * abs(gamma)) return polar(alpha, gamma);
  const double zeta1 = alpha / sest, zeta2 = gamma / sest, c = zeta1 * zeta1, b = (1 - c - zeta2 * zeta2) / 2;
  const double t = b > 0 ? c / (b + sqrt(b * b + c)) : sqrt(b * b + c) - b;
  return along(sqrt(t + 1) * sest, -zeta1 / t, -zeta2 / (1 + t));
}

Estimate smallest(double sest, double alpha, double gamma) {
  if (sest == 0 && alpha == 0 && gamma == 0) return {0, 1, 0};
  if (sest != 0) {
    if (abs(gamma) <= eps * sest) return {abs(gamma), 0, 1};
    if (abs(alpha) <= eps * sest)
      return abs(gamma) <= sest ? Estimate{abs(gamma), 0, 1} : Estimate{sest, 1, 0};
  }
  if (sest == 0 || sest <= eps * abs(alpha) || sest <= eps * abs(gamma)) {
    const Estimate across = polar(-gamma, alpha);
    return {sest * abs(across.s), across.s, across.c};
  }
  const double zeta1 = alpha / sest, zeta2 = gamma / sest, square1 = zeta1 * zeta1, square2 = zeta2 * zeta2;
  const double rounding = 4 * eps * eps * max(1 + square1 + abs(zeta1 * zeta2), abs(zeta1 * zeta2) + square2);
  if (1 + 2 * (zeta1 - zeta2) * (zeta1 + zeta2) >= 0) {  // the root is nearer to 0 than to 1
    const double b = (square1 + square2 + 1) / 2, t = square2 / (b + sqrt(abs(b * b - square2)));
    return along(sqrt(t + rounding) * sest, zeta1 / (1 - t), -zeta2 / t);
  }
  const double b = (square2 + square1 - 1) / 2, root = sqrt(b * b + square1),
               t = b >= 0 ? -square1 / (b + root) : b - root;
  return along(sqrt(1 + t + rounding) * sest, -zeta1 / t, -zeta2 / (1 + t));
}

}  // namespace

void dlaic1(idx job, idx j, CArray x, double sest, CArray w, double gamma, double& sestpr, double& s,
            double& c) {
  if (job != 1 && job != 2) return;
  const Estimate next = (job == 1 ? largest : smallest)(abs(sest), blas::xddot(j, x, w), gamma);
  sestpr = next.value, s = next.s, c = next.c;
}

}  // namespace lapack
