// The Euclidean norm, and the place of the largest magnitude.
#pragma once

#include "blas/kernel/common/walk.hpp"
#include "level1_facts.hpp"

namespace {

template <int W>
INLINE V<W> magnitudes(const double* p) {
  return __builtin_elementwise_abs(load<W>(p));
}
template <class Lanes>
INLINE bool any(Lanes comparison) {
  return __builtin_reduce_or(comparison) != 0;
}

// Scales by the largest magnitude so far, so that no square overflows: the squares are added one by one.
double dnrm2(idx n, CVec x) {
  constexpr int W = 8;
  if (n < 1) return 0;
  if (n == 1) return __builtin_fabs(*x.p);
  if (x.inc < 0) x.inc = -x.inc;
  double scale = 0, sum = 1;
  const auto add = [&](double t) { sum = madd<Level1Facts::fuses_norm>(t, t, sum); };
  for (idx i = 1; i <= n;) {
    if (x.inc == 1 && scale > 0 && i + W <= n + 1 && !any(magnitudes<W>(&x(i)) > splat<W>(scale))) {
      const V<W> t = magnitudes<W>(&x(i)) / splat<W>(scale);
      for (int l = 0; l < W; ++l) add(t[l]);
      i += W;
      continue;
    }
    const double a = __builtin_fabs(x(i++));
    if (a == 0) continue;
    if (a > scale) {
      const double t = scale / a;
      sum = Set::fused ? madd(sum, t * t, 1.0) : sum * t * t + 1;
      scale = a;
    } else {
      add(a / scale);
    }
  }
  return scale * __builtin_sqrt(sum);
}

// The first of the largest magnitudes. A NaN is never larger, and nothing is larger than a NaN in front.
idx idamax(idx n, CVec x) {
  constexpr int W = Set::lanes;
  constexpr idx block = 128;
  if (n < 1 || x.inc < 1) return 0;
  idx best = 1, i = 2;
  double largest = __builtin_fabs(x(1));
  if (x.inc == 1) {
    // Remembers only the block that holds it, and looks for the place at the end.
    idx holder = 0;
    while (i + W <= n + 1) {
      const idx from = i, to = min(n, i + block - 1);
      V<W> most{};
      for (; i + W <= to + 1; i += W) {
        const V<W> a = magnitudes<W>(&x(i));
        most = a > most ? a : most;
      }
      if (!any(most > splat<W>(largest))) continue;
      for (int l = 0; l < W; ++l) largest = max(largest, most[l]);
      holder = from;
    }
    if (holder > 0) {
      best = holder;
      while (!any(magnitudes<W>(&x(best)) == splat<W>(largest))) best += W;
      while (__builtin_fabs(x(best)) != largest) ++best;
    }
  }
  for (; i <= n; ++i)
    if (__builtin_fabs(x(i)) > largest) largest = __builtin_fabs(x(i)), best = i;
  return best;
}

}  // namespace
