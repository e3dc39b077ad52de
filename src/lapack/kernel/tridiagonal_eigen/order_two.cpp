#include <cmath>
#include <numbers>
#include <utility>

#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"

namespace lapack {
namespace {

using std::fabs, std::sqrt;

// The distance between the eigenvalues, sqrt((a - c)^2 + 4 b^2).
double spread(double a, double b, double c) {
  const double x = fabs(a - c), y = fabs(b + b);
  if (x > y) return x * sqrt(1 + (y / x) * (y / x));
  if (x == y) return y * std::numbers::sqrt2;
  return y * sqrt(1 + (x / y) * (x / y));
}

}  // namespace

// The smaller one comes from the determinant, since their difference would cancel.
void dlae2(double a, double b, double c, double& rt1, double& rt2) {
  const double trace = a + c, root = spread(a, b, c);
  if (trace == 0) {
    rt1 = 0.5 * root, rt2 = -0.5 * root;
    return;
  }
  const bool a_leads = fabs(a) > fabs(c);
  rt1 = 0.5 * (trace < 0 ? trace - root : trace + root);
  rt2 = ((a_leads ? a : c) / rt1) * (a_leads ? c : a) - (b / rt1) * b;
}

void dlaev2(double a, double b, double c, double& rt1, double& rt2, double& cs, double& sn) {
  dlae2(a, b, c, rt1, rt2);
  const bool falls = a - c >= 0;
  const double x = falls ? (a - c) + spread(a, b, c) : (a - c) - spread(a, b, c), y = b + b;
  if (fabs(x) > fabs(y)) {
    const double cotangent = -y / x;
    sn = 1 / sqrt(1 + cotangent * cotangent), cs = cotangent * sn;
  } else if (y == 0) {
    cs = 1, sn = 0;
  } else {
    const double tangent = -x / y;
    cs = 1 / sqrt(1 + tangent * tangent), sn = tangent * cs;
  }
  // That was the vector of the lower eigenvalue if the diagonal falls, else of the upper one.
  if (falls != (a + c < 0)) sn = std::exchange(cs, -sn);
}

}  // namespace lapack
