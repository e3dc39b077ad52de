// Exchange, copy and scaling of vectors.
#pragma once

#include "blas/kernel/common/level1/axpy.hpp"

namespace {

void xdswap(idx n, DVec x, DVec y) {
  together(n, x, y, [](auto& a, auto& b) {
    const auto old = a;
    a = b, b = old;
  });
}
void xdcopy(idx n, CVec x, DVec y) {
  together(n, x, y, [](auto a, auto& b) { b = a; });
}
void dscal(idx n, double alpha, DVec x) {
  if (alpha == 1 && !Level1Facts::scales_by_one) return;
  if (x.inc == 1 || x.inc == -1) {
    const Run<double> v{x.p};
    each<Set::lanes>(n, [&]<int W>(Width<W>, idx i) { store<W>(v, i, load<W>(v, i) * splat<W>(alpha)); });
  } else {
    x = x.first(n);
    for (idx i = 1; i <= n; ++i) x(i) *= alpha;
  }
}
}  // namespace
