#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/lu/complete.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {

void dgesc2(idx n, CMat a, DArray rhs, Array<const idx> ipiv, Array<const idx> jpiv, double& scale) {
  constexpr double small = safe_minimum / ulp;
  scale = 1;
  if (n <= 0) return;
  const DMat column{rhs.p, a.ld};
  dlaswp(1, column, 1, n - 1, ipiv);
  for (idx i = 1; i < n; ++i)
    for (idx j = i + 1; j <= n; ++j) rhs(j) -= a(j, i) * rhs(i);
  const double largest = largest_magnitude(n, rhs);
  if (2 * small * largest > std::abs(a(n, n))) {
    scale = 0.5 / largest;
    blas::dscal(n, scale, rhs);
  }
  for (idx i = n; i >= 1; --i) {
    const double reciprocal = 1 / a(i, i);
    rhs(i) *= reciprocal;
    for (idx j = i + 1; j <= n; ++j) rhs(i) -= rhs(j) * (a(i, j) * reciprocal);
  }
  dlaswp(1, column, 1, n - 1, jpiv, -1);
}

}  // namespace lapack
