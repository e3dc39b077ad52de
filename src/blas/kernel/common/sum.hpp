// Every addition rounds, so the order of a sum is part of a kernel's result. Kernels name theirs.
#pragma once

#include <cstdint>

#include "blas/kernel/common/walk.hpp"

namespace {

// Whole blocks of B terms go in turn to R vectors of W lanes: term e of a block to vector (e / W) mod R,
// lane e mod W. The first lane starts at the running value. The vectors are joined pairwise, the lanes by
// halves, and the terms left over follow one by one.
template <int W, int R, int B>
struct Order {
  static constexpr int lanes = W, vectors = R, block = B;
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

// How many doubles lie before the next multiple of `boundary` bytes; none when the boundary is 0. Off the
// 8-byte grid there is no such place, and the answer is more than any list holds.
INLINE idx lead_to(const double* p, int boundary) {
  if (boundary == 0) return 0;
  const auto address = reinterpret_cast<std::uintptr_t>(p);
  return address % 8 == 0 ? idx(-address % boundary / 8) : PTRDIFF_MAX / 2;
}

// value + x(1) y(1) + ... + x(n) y(n). The first `lead` terms, and all of a list shorter than lead + B,
// are added one by one. Sign -1 subtracts.
template <class O, int Sign = 1, class X, class Y>
INLINE double ordered_sum(idx n, X x, Y y, double value, idx lead = 0) {
  constexpr int W = O::lanes, R = O::vectors, B = O::block;
  const auto one = [&](idx i) { value = madd(Sign * x(i), y(i), value); };
  idx i = 1;
  if (n >= lead + B) {
    for (; i <= lead; ++i) one(i);
    Partial<W, R> part;
    part.start(value);
    for (; i + B <= n + 1; i += B)
      for (int e = 0; e < B / W; ++e)
        part.sum[e % R] = madd(Sign * load<W>(x, i + e * W), load<W>(y, i + e * W), part.sum[e % R]);
    value = part.joined();
  }
  for (; i <= n; ++i) one(i);
  return value;
}

}  // namespace
