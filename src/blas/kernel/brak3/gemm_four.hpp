// A C of order 4 is thin for this set, so it has the sums of unblocked.hpp and dots.hpp. Over a few steps one
// register tile gives the same in less than half the time.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/tile_run.hpp"

namespace {

using Four = Tile<4, 4>;

// beta C. A beta of 0 does not look at C.
INLINE Four scaled_c(const GemmCall& g) {
  if (g.beta == 0) return {};
  Four t = read<4, 4>(g.c);
  scale(t, g.beta);
  return t;
}
INLINE void add_tile(Four& t, double factor, const Four& other) {
  for (int j = 0; j < 4; ++j)
    for (int r = 0; r < Four::vectors; ++r) t.sum[j][r] += factor * other.sum[j][r];
}

// t goes on with the steps from, from + apart, ... before `end` of op(A) (scale op(B)).
INLINE void add_steps(Four& t, const GemmCall& g, double scale, idx from, idx end, idx apart) {
  FourRows rows_at{rows_of_a(g), 1};
  const Lines b = columns_of_b(g);
  const idx b_step = b.across ? b.ld : 1, b_column = b.across ? 1 : b.ld;
#pragma clang loop unroll(disable)
  for (idx l = from; l < end; l += apart) {
    double values[4];
    for (int j = 0; j < 4; ++j) values[j] = scale * b.p[l * b_step + j * b_column];
    step<Set::fused>(t, rows_at(l), values, 1);
  }
}

// A' op(B). With B as it stands, even and odd steps are summed apart (SharedDot).
INLINE Four four_dots(const GemmCall& g) {
  static_assert(!Set::aligned_sums);
  const idx paired = g.tb == NoTrans ? round_down(g.k, 2) : 0;
  Four t{};
  if (paired > 0) {
    Four odd{};
    add_steps(odd, g, 1, 1, paired, 2), add_steps(t, g, 1, 0, paired, 2);
    add_tile(t, 1, odd);
  }
  add_steps(t, g, 1, paired, g.k, 1);
  return t;
}

[[gnu::noinline]] void multiply_four(const GemmCall& g) {
  Four t;
  if (g.ta == NoTrans) {
    t = scaled_c(g);
    add_steps(t, g, g.alpha, 0, g.k, 1);
  } else {
    const Four dots = four_dots(g);
    t = scaled_c(g);
    add_tile(t, g.alpha, dots);
  }
  write(t, 4, 4, g.c, [](auto, auto sum) { return sum; });
}

// False: another size. Below 4 steps and from 8 on the orders are others.
INLINE bool multiplied_four(const GemmCall& g) {
  if (g.m != 4 || g.n != 4 || g.k < 4 || g.k >= 8 || g.alpha == 0) return false;
  multiply_four(g);
  return true;
}

}  // namespace
