// y += alpha x, and how the elementwise routines go through two vectors.
#pragma once

#include "blas/kernel/common/walk.hpp"
#include "level1_facts.hpp"

namespace {

// f(a, b) changes elements of x and y that belong together: whole vectors of them where both lie contiguous,
// else one after the other in their order, so that an increment of 0 meets its element n times.
template <class X, class F>
INLINE void together(idx n, Vec<X> x, DVec y, F f) {
  const auto step = [&]<int W>(Width<W>, auto xs, auto ys, idx i) {
    V<W> a = load<W>(xs, i), b = load<W>(ys, i);
    f(a, b);
    store<W>(ys, i, b);
    if constexpr (!std::is_const_v<X>) store<W>(xs, i, a);
  };
  if (x.inc * y.inc == 1) {
    each<Set::lanes>(n, [&](auto width, idx i) { step(width, Run<X>{x.p}, Run<double>{y.p}, i); });
  } else {
    x = x.first(n), y = y.first(n);
    for (idx i = 1; i <= n; ++i) step(Width<1>{}, x, y, i);
  }
}
template <class T>
INLINE T all(double x) {
  return splat<sizeof(T) / sizeof x>(x);
}

template <bool Fused>
INLINE void axpy(idx n, double alpha, CVec x, DVec y) {
  together(n, x, y, [=]<class T>(T a, T& b) { b = madd<Fused>(all<T>(alpha), a, b); });
}
void xdaxpy(idx n, double alpha, CVec x, DVec y) {
  if (alpha == 0 && Level1Facts::skips_zero_axpy) return;
  if (Level1Facts::fuses_axpy(n, x, y)) axpy<true>(n, alpha, x, y);
  else axpy<false>(n, alpha, x, y);
}

}  // namespace
