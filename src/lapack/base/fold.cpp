#include "lapack/base/fold.hpp"

#include <cmath>

namespace lapack {

void dlassq(idx n, CVec x, double& scale, double& sum) {
  double s = scale, q = sum;
  for (idx i = 1; i <= n; ++i) {
    const double a = std::abs(x(i));
    if (a == 0) continue;
    if (s < a) {
      const double t = s / a;
      q = t * t * q + 1;
      s = a;
    } else {  // a NaN too
      const double t = a / s;
      q += t * t;
    }
  }
  scale = s;
  sum = q;
}

}  // namespace lapack
