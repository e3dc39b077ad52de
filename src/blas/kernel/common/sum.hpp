// Every addition rounds, so the order of a sum is part of a kernel's result. Kernels name theirs.
#pragma once

#include "blas/kernel/common/lanes.hpp"

namespace {

// Whole blocks of B terms go in turn to R vectors of W lanes: term e of a block to vector (e / W) mod R,
// lane e mod W. The first lane starts at the running value. The vectors are joined pairwise, the lanes by
// halves, and the terms left over follow one by one.
template <int W, int R, int B>
struct Order {
  static constexpr int lanes = W, vectors = R, block = B;
};

// value + x(1) y(1) + ... + x(n) y(n). The first `lead` terms, and all of a list shorter than lead + B,
// are added one by one. Sign -1 subtracts.
template <class O, int Sign = 1>
INLINE double ordered_sum(idx n, CVec x, CVec y, double value, idx lead = 0) {
  constexpr int W = O::lanes, R = O::vectors, B = O::block;
  const auto one = [&](idx i) { value = madd(Sign * x(i), y(i), value); };
  idx i = 1;
  if (n >= lead + B) {
    for (; i <= lead; ++i) one(i);
    V<W> sum[R]{};
    if constexpr (W == 1) sum[0] = value;
    else sum[0][0] = value;
    const auto vector = [](CVec v, idx from) {
      if (v.inc == 1) return load<W>(&v(from));
      V<W> gathered;
      for (int l = 0; l < W; ++l) reinterpret_cast<double*>(&gathered)[l] = v(from + l);
      return gathered;
    };
    for (; i + B <= n + 1; i += B)
      for (int e = 0; e < B / W; ++e)
        sum[e % R] = madd(Sign * vector(x, i + e * W), vector(y, i + e * W), sum[e % R]);
    for (int step = 1; step < R; step *= 2)
      for (int r = 0; r + step < R; r += 2 * step) sum[r] = sum[r] + sum[r + step];
    value = fold<W>(sum[0]);
  }
  for (; i <= n; ++i) one(i);
  return value;
}

}  // namespace
