// The place of the largest magnitude.
#pragma once

#include "level1_facts.hpp"

namespace {

// The first of the largest magnitudes so far. A NaN is never larger, and nothing is larger than a NaN in
// front.
struct Largest {
  double value;
  idx at;
  bool met_nan = __builtin_isnan(value);

  INLINE void meet(double v, idx i) {
    if (v > value) value = v, at = i;
    met_nan |= __builtin_isnan(v);
  }
  // The elements first to last, at least a vector of them. Notes only `first` as the place.
  INLINE void meet(Contiguous x, idx first, idx last) {
    constexpr int W = Set::lanes, R = 4;  // four maxima in flight
    V<W> most[R]{};
    decltype(most[0] > most[0]) nan{};
    const auto two = [&](int r, idx i, idx k) {
      const V<W> a = magnitude(load<W>(x, i)), b = magnitude(load<W>(x, k));
      most[r] = a > most[r] ? a : most[r], most[r + 1] = b > most[r + 1] ? b : most[r + 1];
      nan |= (a != a) | (b != b);
    };
    idx i = first;
    for (; i + R * W <= last + 1; i += R * W) two(0, i, i + W), two(2, i + 2 * W, i + 3 * W);
    // It does no harm to meet an element twice.
    const idx final = last - W + 1;
    for (; i <= last; i += 2 * W) two(0, min(i, final), min(i + W, final));
    for (int r = 1; r < R; ++r) most[0] = most[r] > most[0] ? most[r] : most[0];
    met_nan |= any(nan);
    if (any(most[0] > splat<W>(value))) value = __builtin_reduce_max(most[0]), at = first;
  }
};

// Remembers only the block that holds it, and looks for the place at the end.
INLINE Largest largest_of(idx n, Contiguous x) {
  constexpr int W = Set::lanes;
  constexpr idx block = max(128, 32 * W);
  Largest best{magnitude(x(1)), 1};
  for (idx first = 1; first <= n; first += block)
    best.meet(x, min(first, n - W + 1), min(first + block - 1, n));
  if (__builtin_isnan(best.value)) return best;
  while (best.at + W <= n && !any(magnitude(load<W>(x, best.at)) == splat<W>(best.value))) best.at += W;
  while (magnitude(x(best.at)) != best.value) ++best.at;
  return best;
}
INLINE Largest largest_of(idx n, CVec x) {
  Largest best{magnitude(x(1)), 1};
  for (idx i = 2; i <= n; ++i) best.meet(magnitude(x(i)), i);
  return best;
}

// The answer of some sets for a vector with NaNs. Pairs of elements, aligned if contiguous, go through two
// lanes; there a NaN takes the lane's place but not its value. An element that stands alone takes both unless
// it is known to be no larger.
[[gnu::cold, maybe_unused]] idx place_among_nans(idx n, CVec x) {
  Largest best{magnitude(x(1)), 1};
  idx i = 2;
  const auto alone_up_to = [&](idx last) {
    for (; i <= last; ++i)
      if (!(best.value >= magnitude(x(i)))) best = {magnitude(x(i)), i};
  };
  const idx lead = x.inc == 1 && !reproducible() ? lead_to(x.p + 1, 16) : 0;
  if (n - 1 >= lead + 2) {
    alone_up_to(1 + lead);
    Largest lanes[]{best, best};
    while (i < n)
      for (Largest& lane : lanes) {
        const double v = magnitude(x(i));
        if (!(v <= lane.value)) lane.at = i;
        if (v > lane.value) lane.value = v;
        ++i;
      }
    const auto& [even, odd] = lanes;
    if (even.value == odd.value) best = even.at < odd.at ? even : odd;
    else if (!__builtin_isnan(best.value)) best = even.value > odd.value ? even : odd;
  }
  alone_up_to(n);
  return best.at;
}

idx idamax(idx n, CVec x) {
  if (n < 1 || x.inc < 1) return 0;
  const Largest best = x.inc == 1 && n >= 16 ? largest_of(n, Contiguous{x.p}) : largest_of(n, x);
  return Level1Facts::idamax_in_lanes && best.met_nan ? place_among_nans(n, x) : best.at;
}

}  // namespace
