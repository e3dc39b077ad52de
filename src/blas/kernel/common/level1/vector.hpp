// Exchange, copy, scaling and y += alpha x.
#pragma once

#include "blas/kernel/common/level1/together.hpp"

namespace {

void xdswap(idx n, DVec x, DVec y) {
  together(n, x, y, [](auto& a, auto& b) {
    const auto old = a;
    a = b, b = old;
  });
}
// Increments of -1 go downwards: that is how a caller moves a vector up within its array.
void xdcopy(idx n, CVec x, DVec y) {
  const auto copy = [](auto a, auto& b) { b = a; };
  if (x.inc == 1 && y.inc == 1) together(n, x, y, copy);
  else pair_by_pair(n, x, y, copy);
}
void dscal(idx n, double alpha, DVec x) {
  if (n < 1 || (alpha == 1 && !Level1Facts::scales_by_one)) return;
  if (x.inc == 1 || x.inc == -1) {
    const Run<double> v{x.p};
    each_stored(n, x.p,
                [&]<int W>(Width<W>, idx i) INLINED { store<W>(v, i, load<W>(v, i) * splat<W>(alpha)); });
  } else {
    x = x.first(n);
    for (idx i = 1; i <= n; ++i) x(i) *= alpha;
  }
}

template <bool Fused>
INLINE void axpy(idx n, double alpha, CVec x, DVec y) {
  together(n, x, y, [=]<class T>(T a, T& b) { b = madd<Fused>(all<T>(alpha), a, b); });
}
void xdaxpy(idx n, double alpha, CVec x, DVec y) {
  if (alpha == 0 && Level1Facts::skips_zero_axpy) return;
  if (Level1Facts::fuses_axpy(n, x)(y)) axpy<true>(n, alpha, x, y);
  else axpy<false>(n, alpha, x, y);
}

}  // namespace
