// How the elementwise routines go through two vectors.
#pragma once

#include "level1_facts.hpp"

namespace {

// each() for contiguous elements that f stores at p. Four vectors a step keep the loop's own instructions out
// of the way; f gets them one by one, because stores out of their order cost a fifth.
template <class F>
INLINE void each_stored(idx n, const double* p, F f) {
  each_aligned<4 * Set::lanes>(n, p, [&]<int W>(Width<W>, idx i) INLINED {
    constexpr int w = min(W, Set::lanes);
    for (int k = 0; k < W; k += w) f(Width<w>{}, i + k);
  });
}

// f(a, b) changes elements of x and y that belong together, one pair after the other in their order, so that
// an increment of 0 meets its element n times. A constant x is not written.
template <class X, class F>
INLINE void pair_by_pair(idx n, Vec<X> x, DVec y, F f) {
  if (n < 1) return;
  x = x.first(n), y = y.first(n);
  for (idx i = 1; i <= n; ++i) {
    double a = x(i), b = y(i);
    f(a, b);
    y(i) = b;
    if constexpr (!std::is_const_v<X>) x(i) = a;
  }
}
// The same with whole vectors for a and b where x and y lie contiguous.
template <class X, class F>
INLINE void together(idx n, Vec<X> x, DVec y, F f) {
  if (x.inc != y.inc || (x.inc != 1 && x.inc != -1)) return pair_by_pair(n, x, y, f);
  const Run<X> xs{x.p};
  const Run<double> ys{y.p};
  each_stored(n, y.p, [&]<int W>(Width<W>, idx i) INLINED {
    V<W> a = load<W>(xs, i), b = load<W>(ys, i);
    f(a, b);
    store<W>(ys, i, b);
    if constexpr (!std::is_const_v<X>) store<W>(xs, i, a);
  });
}
// A factor for such an f.
template <class T>
INLINE T all(double x) {
  return splat<sizeof(T) / sizeof x>(x);
}

}  // namespace
