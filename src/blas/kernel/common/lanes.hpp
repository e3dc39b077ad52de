// Vectors of W doubles. The width is logical: compiled for a narrower processor they split and give the
// same bits. a * b + c rounds twice; where a set fuses, madd rounds once.
#pragma once

#include "base/views.hpp"
#include "set.hpp"

namespace {

template <int W>
struct Lanes {
  typedef double Type __attribute__((vector_size(8 * W)));
  typedef double Unaligned __attribute__((vector_size(8 * W), aligned(8)));
};
template <>
struct Lanes<1> {
  using Type = double;
  using Unaligned = double;
};
template <int W>
using V = typename Lanes<W>::Type;

template <int W>
INLINE V<W> load(const double* p) {
  return *reinterpret_cast<const typename Lanes<W>::Unaligned*>(p);
}
template <int W>
INLINE void store(double* p, V<W> v) {
  *reinterpret_cast<typename Lanes<W>::Unaligned*>(p) = v;
}
template <int W>
INLINE V<W> splat(double x) {
  if constexpr (W == 1) {
    return x;
  } else {
    V<W> v;
    for (int i = 0; i < W; ++i) v[i] = x;
    return v;
  }
}

// The first n lanes, for any n; memory under the others is not touched, and they load as zeros.
INLINE unsigned char lane_bits(idx n) { return (1u << min<idx>(max<idx>(n, 0), 8)) - 1; }
template <int W>
INLINE auto lane_signs(idx n) {
  return V<W>{0, 1, 2, 3} < double(n);
}
template <int W>
INLINE V<W> load_first(const double* p, idx n) {
  V<W> v{};
  if constexpr (W == 8 && Set::lanes == 8) return __builtin_ia32_loadupd512_mask(p, v, lane_bits(n));
  else if constexpr (W == 4 && Set::lanes >= 4)
    return __builtin_ia32_maskloadpd256(reinterpret_cast<const V<4>*>(p), lane_signs<W>(n));
  else if constexpr (W == 1) return n > 0 ? *p : 0;
  else
    for (int i = 0; i < W; ++i) v[i] = i < n ? p[i] : 0;
  return v;
}
template <int W>
INLINE void store_first(double* p, V<W> v, idx n) {
  if constexpr (W == 8 && Set::lanes == 8) {
    __builtin_ia32_storeupd512_mask(p, v, lane_bits(n));
  } else {
    // The masked store of 256 bits takes dozens of cycles on some processors.
    double lanes[W];
    store<W>(lanes, v);
#pragma clang loop unroll(full)
    for (int i = 0; i < W; ++i)
      if (i < n) p[i] = lanes[i];
  }
}

template <bool Fused = Set::fused, class T>
INLINE T madd(T a, T b, T c) {
  if constexpr (Fused) return __builtin_elementwise_fma(a, b, c);
  else return a * b + c;
}

// The lanes of a vector added by halves: 0 + 2 and 1 + 3 first, then the two.
template <int W>
INLINE double fold(V<W> v) {
  if constexpr (W == 1) {
    return v;
  } else {
    V<W / 2> low, high;
    __builtin_memcpy(&low, &v, sizeof low);
    __builtin_memcpy(&high, reinterpret_cast<const char*>(&v) + sizeof low, sizeof high);
    return fold<W / 2>(low + high);
  }
}

template <class T, T... I>
struct Indices {};

template <int Step, int W, int... L>
INLINE void exchange(V<W>& a, V<W>& b, Indices<int, L...>) {
  const V<W> low = __builtin_shufflevector(a, b, (L & Step ? W + L - Step : L)...);
  b = __builtin_shufflevector(a, b, (L & Step ? W + L : L + Step)...);
  a = low;
}
// N vectors of W lanes, each square of N lanes transposed.
template <int W, int N = W, int Step = 1>
INLINE void transpose(V<W>* v) {
  if constexpr (Step < N) {
    for (int i = 0; i < N; ++i)
      if (!(i & Step)) exchange<Step, W>(v[i], v[i + Step], __make_integer_seq<Indices, int, W>{});
    transpose<W, N, 2 * Step>(v);
  }
}

}  // namespace
