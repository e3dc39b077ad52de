// The secular equation 1 / rho + sum z(j)^2 / (d(j) - x) = 0, whose roots are the eigenvalues of
// D + rho z z'. The poles d(j) ascend, and rho > 0. No argument is checked.
#pragma once

#include "lapack/base/few_poles.hpp"

namespace lapack {

// lambda := root i, and delta(j) := d(j) - lambda without cancellation; for n <= 2 delta is the unit
// eigenvector instead. 1 when it does not converge.
Info dlaed4(idx n, idx i, CArray d, CArray z, DArray delta, double rho, double& lambda);
void dlaed5(idx i, CArray d, CArray z, DArray delta, double rho, double& lambda);  // n = 2

}  // namespace lapack
