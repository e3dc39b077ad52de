// Every addition rounds, so the order of a sum is part of a kernel's result. Kernels name theirs.
#pragma once

#include <cstdint>

#include "blas/kernel/common/walk.hpp"
#include "serv/services.hpp"

namespace {

// Whole blocks of B terms go in turn to R vectors of W lanes: term e of a block to vector (e / W) mod R,
// lane e mod W. The first lane starts at the running value. The vectors are joined pairwise, the lanes by
// halves, and the terms left over follow one by one.
template <int W, int R, int B, bool Fused = Set::fused>
struct Order {
  static constexpr int lanes = W, block = B;
  static constexpr bool fused = Fused;
  static constexpr int vectors(int) { return R; }
  // The products of one block with column k; an order may treat the columns of a pass differently.
  template <int N>
  INLINE static void add(int, V<W>* sum, const V<W> (&a)[N], const V<W> (&x)[N]) {
#pragma clang loop unroll(full)
    for (int e = 0; e < N; ++e) sum[e % R] = madd<Fused>(a[e], x[e], sum[e % R]);
  }
};

template <int W, int R>
struct Partial {
  V<W> sum[R]{};

  INLINE void start(double value) {
    if constexpr (W == 1) sum[0] = value;
    else sum[0][0] = value;
  }
  INLINE double joined(int vectors = R) {
    for (int step = 1; step < vectors; step *= 2)
      for (int r = 0; r + step < vectors; r += 2 * step) sum[r] = sum[r] + sum[r + step];
    return fold<W>(sum[0]);
  }
};

using serv::reproducible;

INLINE bool on_grid(const double* p) { return reinterpret_cast<std::uintptr_t>(p) % 8 == 0; }
// The two lie equally far from multiples of `boundary` bytes.
INLINE bool same_phase(const double* x, const double* y, int boundary) {
  return (reinterpret_cast<std::uintptr_t>(x) - reinterpret_cast<std::uintptr_t>(y)) % boundary == 0;
}
// How many doubles lie before the next multiple of `boundary` bytes; none when the boundary is 0. Off the
// 8-byte grid there is no such place, and the answer is more than any list holds.
INLINE idx lead_to(const double* p, int boundary) {
  if (boundary == 0) return 0;
  return on_grid(p) ? idx(-reinterpret_cast<std::uintptr_t>(p) & (boundary - 1)) / 8 : PTRDIFF_MAX / 2;
}

// Where the sums of a set follow the alignment of its data, they begin their vectors at a 16-byte boundary.
INLINE idx sse_lead(const double* p) { return lead_to(p, Set::aligned_sums ? 16 : 0); }

// value + x(1) y(1) + ... + x(n) y(n). The first `lead` terms, and all of a list shorter than lead + B,
// are added one by one. Sign -1 subtracts.
template <class O, int Sign = 1, class X, class Y>
INLINE double ordered_sum(idx n, X x, Y y, double value, idx lead = 0) {
  constexpr int W = O::lanes, B = O::block;
  const auto one = [&](idx i) { value = madd<O::fused>(Sign * x(i), y(i), value); };
  idx i = 1;
  if (n >= lead + B) {
    for (; i <= lead; ++i) one(i);
    Partial<W, O::vectors(0)> part;
    part.start(value);
    for (; i + B <= n + 1; i += B) {
      V<W> a[B / W], b[B / W];
      for (int e = 0; e < B / W; ++e) a[e] = Sign * load<W>(x, i + e * W), b[e] = load<W>(y, i + e * W);
      O::add(0, part.sum, a, b);
    }
    value = part.joined();
  }
  for (; i <= n; ++i) one(i);
  return value;
}

}  // namespace
