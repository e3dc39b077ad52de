#include <cmath>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// Brings the bounds of a machine with a very wide range of exponents closer together.
void dlabad(double& small, double& large) {
  if (!(std::log10(large) > 2000)) return;
  small = std::sqrt(small);
  large = std::sqrt(large);
}

double largest_magnitude(idx n, CVec x) { return std::abs(x(blas::idamax(n, x))); }

bool disnan(double x) { return std::isnan(x); }
bool dlaisnan(double x, double y) { return x != y; }

double dlapy2(double x, double y) {
  if (std::isnan(x) || std::isnan(y)) return x + y;
  const double xa = std::abs(x), ya = std::abs(y), large = max(xa, ya), small = min(xa, ya);
  if (small == 0 || std::isinf(large)) return large;
  const double t = small / large;
  return large * std::sqrt(t * t + 1);
}

double dlapy3(double x, double y, double z) {
  const double xa = std::abs(x), ya = std::abs(y), za = std::abs(z), large = max(xa, max(ya, za));
  if (large == 0 || std::isinf(large)) return xa + ya + za;
  const double a = xa / large, b = ya / large, c = za / large;
  return large * std::sqrt(a * a + b * b + c * c);
}

void dladiv(double a, double b, double c, double d, double& p, double& q) {
  if (std::abs(d) < std::abs(c)) {
    const double e = d / c, f = c + d * e;
    p = (a + b * e) / f;
    q = (b - a * e) / f;
  } else {
    const double e = c / d, f = d + c * e;
    p = (b + a * e) / f;
    q = (b * e - a) / f;
  }
}

}  // namespace lapack
