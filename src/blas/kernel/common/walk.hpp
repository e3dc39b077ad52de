// Vectors as the kernels walk them. A contiguous one is a type of its own, so that its loops carry no
// increment; a Vec goes by its increment, element by element.
#pragma once

#include <cstdint>

#ifdef __AVX512F__
#include <immintrin.h>
#endif

#include "blas/kernel/common/lanes.hpp"

namespace {

template <class T>
struct Run {  // upwards in memory
  T* p;
  INLINE T& operator()(idx i) const { return p[i - 1]; }
  INLINE Run from(idx i) const { return {p + (i - 1)}; }
};
template <class T>
struct Back {  // downwards: element 1 has the highest address
  T* p;
  INLINE T& operator()(idx i) const { return p[1 - i]; }
  INLINE Back from(idx i) const { return {p - (i - 1)}; }
};

using Contiguous = Run<const double>;

template <int W>
INLINE V<W> reversed(V<W> v) {
  if constexpr (W == 1) return v;
  if constexpr (W == 2) return __builtin_shufflevector(v, v, 1, 0);
  if constexpr (W == 4) return __builtin_shufflevector(v, v, 3, 2, 1, 0);
  if constexpr (W == 8) return __builtin_shufflevector(v, v, 7, 6, 5, 4, 3, 2, 1, 0);
}

// Elements i to i + W - 1 in the lanes of a vector.
template <int W, class T>
INLINE V<W> load(Run<T> v, idx i) {
  if constexpr (sizeof(T) == sizeof(double)) {
    return load<W>(&v(i));
  } else if constexpr (W == 1) {
    return v(i);
  } else {  // single precision
    typedef T Narrow __attribute__((vector_size(sizeof(T) * W), aligned(sizeof(T))));
    return __builtin_convertvector(*reinterpret_cast<const Narrow*>(&v(i)), V<W>);
  }
}
template <int W, class T>
INLINE V<W> load(Back<T> v, idx i) {
  return reversed<W>(load<W>(&v(i + W - 1)));
}
template <int W, class T>
INLINE V<W> load(Vec<T> v, idx i) {
  if constexpr (W == 1) {
    return v(i);
  } else {
    V<W> lanes;
    for (int l = 0; l < W; ++l) lanes[l] = v(i + l);
    return lanes;
  }
}
// The first `count` of them, and zeros behind.
template <int W, class X>
INLINE V<W> load(X x, idx i, idx count) {
#ifdef __AVX512F__
  if constexpr (W == 8 && __is_same(X, Run<const double>))
    return _mm512_maskz_loadu_pd(__mmask8((1 << count) - 1), &x(i));
#endif
  V<W> lanes{};
  for (int l = 0; l < W; ++l)
    if (l < count) lanes[l] = x(i + l);
  return lanes;
}
template <int W>
INLINE void store(Run<double> v, idx i, V<W> lanes) {
  store<W>(&v(i), lanes);
}
template <int W>
INLINE void store(Back<double> v, idx i, V<W> lanes) {
  store<W>(&v(i + W - 1), reversed<W>(lanes));
}
template <int W>
INLINE void store(DVec v, idx i, V<W> lanes) {
  if constexpr (W == 1) v(i) = lanes;
  else
    for (int l = 0; l < W; ++l) v(i + l) = lanes[l];
}

template <int W>
struct Width {};
// What is left of 1 to n from i on, fewer than W elements, in steps of W / 2, W / 4 ... 1.
template <int W, class F>
INLINE void each_left(idx n, F f, idx i) {
  if constexpr (W > 1) {
    if (i + W / 2 <= n + 1) {
      f(Width<W / 2>{}, i);
      i += W / 2;
    }
    each_left<W / 2>(n, f, i);
  }
}
// f(Width<w>{}, i) takes the elements i to i + w - 1. Goes through 1 to n in steps of W and ends with
// smaller ones: for work that does not depend on its neighbours.
template <int W, class F>
INLINE void each(idx n, F f, idx i = 1) {
  for (; i + W <= n + 1; i += W) f(Width<W>{}, i);
  each_left<W>(n, f, i);
}
// How many of the n elements at p to take aside, so that the vectors behind them straddle no cache lines.
// That gains up to a half, but only repays the extra steps from some 16 vectors on. For speed alone: where
// the lead shows in a result, lead_to() gives it.
template <int W = Set::lanes>
INLINE idx lead_for_speed(idx n, const double* p) {
  return n < 16 * W ? 0 : -reinterpret_cast<std::uintptr_t>(p) / 8 % W;
}
// each() that begins its long steps at an aligned element of p.
template <int W, class F>
INLINE void each_aligned(idx n, const double* p, F f) {
  const idx lead = lead_for_speed(n, p);
  if (lead > 0) each_left<Set::lanes>(lead, f, 1);
  each<W>(n, f, 1 + lead);
}

}  // namespace
