// Factorizations of small systems for one processor.
#include "blas/kernel/common/lanes.hpp"
#include "lapack/kernel/auxiliary/machine.hpp"
#include "lapack_ps/kernels.hpp"

namespace {

INLINE void interchange(idx n, DVec x, DVec y) {
  for (idx i = 1; i <= n; ++i) {
    const double moved = x(i);
    x(i) = y(i);
    y(i) = moved;
  }
}

lapack::Info dgetc2(idx n, DMat a, Array<idx> ipiv, Array<idx> jpiv) {
  constexpr double precision = lapack::dlamch('P'), small = lapack::dlamch('S') / precision;
  idx replaced = 0;
  double least = 0;
  const auto keep_off_zero = [&](idx k) {
    if (!(__builtin_fabs(a(k, k)) < least)) return;
    a(k, k) = least;
    replaced = k;
  };
  for (idx k = 1; k < n; ++k) {
    idx row = k, column = k;
    double largest = 0;
    for (idx j = k; j <= n; ++j)
      for (idx i = k; i <= n; ++i)
        if (__builtin_fabs(a(i, j)) >= largest) largest = __builtin_fabs(a(i, j)), row = i, column = j;
    if (k == 1) least = max(small, precision * largest);
    if (row != k) interchange(n, a.right(row, 1), a.right(k, 1));
    if (column != k) interchange(n, a.down(1, column), a.down(1, k));
    ipiv(k) = row;
    jpiv(k) = column;
    keep_off_zero(k);
    for (idx i = k + 1; i <= n; ++i) a(i, k) /= a(k, k);
    for (idx j = k + 1; j <= n; ++j)
      for (idx i = k + 1; i <= n; ++i) a(i, j) = madd(a(i, k), -a(k, j), a(i, j));
  }
  if (n > 0) {
    keep_off_zero(n);
    ipiv(n) = jpiv(n) = n;
  }
  return replaced;
}

}  // namespace

constinit const lapack::ps::Small lapack::ps::SET::small{.dgetc2 = ::dgetc2};
