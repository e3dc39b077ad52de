// The Euclidean norm.
#pragma once

#include "level1_facts.hpp"

namespace {

// scale^2 sum is the sum of the squares so far and scale the largest magnitude, so that no square overflows.
// The squares are added one by one; only the divisions go several at once, while the scale stays.
double dnrm2(idx n, CVec x) {
  constexpr int W = 4;
  if (n < 1) return 0;
  if (n == 1) return magnitude(*x.p);
  if (x.inc < 0) x.inc = -x.inc;
  double scale = 0, sum = 1;
  const auto add = [&](double t) { sum = madd<Level1Facts::fuses_norm>(t, t, sum); };
  const auto one = [&](double a) {
    if (a > scale) {
      const double t = scale / a;
      sum = Set::fused ? madd(sum, t * t, 1.0) : sum * t * t + 1;
      scale = a;
    } else if (a != 0) {
      add(a / scale);
    }
  };
  idx i = 1;
  for (; i + W <= n + 1; i += W) {
    const V<W> a = magnitude(load<W>(x, i));
    if (scale == 0 || any(a > splat<W>(scale))) {
      for (int l = 0; l < W; ++l) one(a[l]);
    } else {
      const V<W> t = a / splat<W>(scale);
      for (int l = 0; l < W; ++l) add(t[l]);
    }
  }
  for (; i <= n; ++i) one(magnitude(x(i)));
  return scale * __builtin_sqrt(sum);
}

}  // namespace
