// Secular equations with two and three poles. The root finders for eigenvalues and for singular values take
// their steps with these, and the second of them stands in lapack_ps.
#pragma once

#include <cmath>

#include "lapack/base/check.hpp"

namespace lapack {

// dlasd4 (lapack_ps/singular.hpp) for n = 2.
void dlasd5(idx i, CArray d, CArray z, DArray delta, double rho, double& sigma, DArray sum);

// tau := the root of rho + sum z(i) / (d(i) - x), i = 1, 2, 3, that lies between d(2) and d(3) if `right`,
// else between d(1) and d(2). That interval holds 0, where the function is `at_zero`. With iteration = 2 it
// begins with a guess of its own, otherwise at 0. 1 when it does not converge.
Info dlaed6(idx iteration, bool right, double rho, CArray d, CArray z, double at_zero, double& tau);

// The root (a - sqrt(a^2 - 4 b c)) / 2c of c x^2 - a x + b, without cancellation: the step towards a root
// that lies between the two poles of an interpolant.
inline double root_between_poles(double a, double b, double c) {
  if (c == 0) return b / a;
  const double root = std::sqrt(std::fabs(a * a - 4 * b * c));
  return a <= 0 ? (a - root) / (2 * c) : 2 * b / (a + root);
}

}  // namespace lapack
