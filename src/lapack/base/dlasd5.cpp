#include "lapack/base/few_poles.hpp"

namespace lapack {

void dlasd5(idx i, CArray d, CArray z, DArray delta, double rho, double& sigma, DArray sum) {
  const double gap = d(2) - d(1), squares = (d(2) + d(1)) * gap, z1 = z(1) * z(1), z2 = z(2) * z(2);
  if (i == 1 &&
      1 + 4 * rho * (z2 / (d(1) + 3 * d(2)) - z1 / (3 * d(1) + d(2))) / gap > 0) {  // nearer to d(1)
    const double b = squares + rho * (z1 + z2), c = rho * z(1) * z(1) * squares;
    const double t = 2 * c / (b + std::sqrt(std::fabs(b * b - 4 * c))),
                 tau = t / (d(1) + std::sqrt(d(1) * d(1) + t));
    sigma = d(1) + tau;
    delta(1) = -tau, delta(2) = gap - tau;
    sum(1) = 2 * d(1) + tau, sum(2) = (d(1) + tau) + d(2);
    return;
  }
  const double b = -squares + rho * (z1 + z2), c = rho * z(2) * z(2) * squares,
               root = std::sqrt(b * b + 4 * c);
  const double t =
      i == 1 ? (b > 0 ? -2 * c / (b + root) : (b - root) / 2) : (b > 0 ? (b + root) / 2 : 2 * c / (root - b));
  const double tau = t / (d(2) + std::sqrt(std::fabs(d(2) * d(2) + t)));
  sigma = d(2) + tau;
  delta(1) = -(gap + tau), delta(2) = -tau;
  sum(1) = (d(1) + tau) + d(2), sum(2) = 2 * d(2) + tau;
}

}  // namespace lapack
