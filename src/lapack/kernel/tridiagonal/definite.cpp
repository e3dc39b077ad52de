// Positive definite tridiagonal systems.
#include "lapack/kernel/tridiagonal/tridiagonal.hpp"

namespace lapack {

Info dpttrf(idx n, DArray d, DArray e) {
  if (Info bad = first_wrong("DPTTRF", {size(n, 1)})) return bad;
  if (n == 0) return 0;
  double pivot = d(1);
  for (idx i = 1; i < n; ++i) {
    if (pivot <= 0) return i;
    const double beside = e(i), multiplier = beside / pivot;
    e(i) = multiplier;
    d(i + 1) = pivot = d(i + 1) - multiplier * beside;
  }
  return pivot <= 0 ? n : 0;
}

}  // namespace lapack
