// Factorizations of small systems for one processor.
#include "lapack_ps/small.hpp"
#include "blas/kernel/kernels.hpp"
#include "lapack/base/machine.hpp"
#include "lapack_ps/common/largest.hpp"

namespace {

INLINE void interchange(idx n, DVec x, DVec y) {
  for (idx i = 1; i <= n; ++i) {
    const double moved = x(i);
    x(i) = y(i);
    y(i) = moved;
  }
}

// LU factorization with complete pivoting, in place. Returns the last k whose pivot was replaced
// by `least`, or 0 if none was.
lapack::Info dgetc2(idx n, DMat a, Array<idx> ipiv, Array<idx> jpiv) {
  constexpr double small = lapack::safe_minimum / lapack::ulp;
  idx replaced = 0;
  double least = small;
  const auto keep_off_zero = [&](idx k) {
    // Negated so that a NaN pivot is left alone. A replaced pivot becomes positive whatever its
    // sign was.
    if (!(__builtin_fabs(a(k, k)) < least)) return;
    a(k, k) = least;
    replaced = k;
  };
  for (idx k = 1; k < n; ++k) {
    idx row = k, column = k;
    double largest = 0;
    for (idx j = k; j <= n; ++j)
      if (const double own = largest_of(n - k + 1, &a(k, j)); own >= largest) {
        // Ties go to the later column, and the search from row n upwards takes the lowest row: if
        // all entries of a 2 by 2 matrix are 3, the pivot is a(2, 2).
        largest = own;
        column = j;
        row = n;
      }
    while (row > k && __builtin_fabs(a(row, column)) != largest) --row;
    if (k == 1) least = max(small, lapack::ulp * largest);
    // Whole rows move, so the multipliers already stored left of column k go with them.
    if (row != k) interchange(n, a.right(row, 1), a.right(k, 1));
    if (column != k) interchange(n, a.down(1, column), a.down(1, k));
    ipiv(k) = row;
    jpiv(k) = column;
    keep_off_zero(k);
    const double pivot = a(k, k);
    for (idx i = k + 1; i <= n; ++i) a(i, k) /= pivot;
    blas::SET::level2.xdger(n - k, n - k, -1, a.down(k + 1, k), a.right(k, k + 1), a.from(k + 1, k + 1));
  }
  if (n > 0) {
    // The loop stops before the last pivot, which still needs its check. For n = 1 `least` is
    // still `small`.
    keep_off_zero(n);
    ipiv(n) = jpiv(n) = n;
  }
  return replaced;
}

}  // namespace

constinit const lapack::ps::Small lapack::ps::SET::small{.dgetc2 = ::dgetc2};
