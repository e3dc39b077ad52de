// The operands of a product as lines along the depth, and what every route does to C first.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace {

using blas::GemmCall;

INLINE Lines rows_of_a(const GemmCall& g) { return {g.a.p, g.a.ld, g.ta == NoTrans}; }
INLINE Lines columns_of_b(const GemmCall& g) { return {g.b.p, g.b.ld, g.tb != NoTrans}; }

INLINE Lines rows_after(const GemmCall& g, bool wanted) {
  return wanted ? rows_of_a(g).from(g.m, 0) : Lines{};
}

// Lines that are needed next, asked for bit by bit while the tiles are at work: the processor's own
// prefetching does not find pieces as short as those of a block.
class Ahead {
 public:
  Ahead() = default;
  // `lines` of k steps, within `turns` calls.
  INLINE Ahead(Lines from, idx lines, idx k, idx turns)
      : from_(from),
        lines_(lines),
        k_(k),
        share_(max<idx>(8, unsigned(round_up(lines, 8) / 8 * k) / unsigned(turns) + 1)) {}

  // Eight lines at a time: in either layout eight neighbours share a line of the cache.
  INLINE void ask() {
    if (lines_ <= 0) return;
    const idx end = min(step_ + share_, k_);
    if (from_.across)
      for (idx l = step_; l < end; ++l) __builtin_prefetch(from_.p + 7 + l * from_.ld, 0, 2);
    else
      for (idx l = round_up(step_, 8); l < end; l += 8)
        for (int q = 0; q < 8; ++q) __builtin_prefetch(from_.p + l + q * from_.ld, 0, 2);
    step_ = end;
    if (end == k_) from_ = from_.from(8, 0), lines_ -= 8, step_ = 0;
  }

 private:
  Lines from_{};
  idx lines_ = 0, k_ = 0, share_ = 0, step_ = 0;
};

// Beside few columns most of the time goes into reading A, and bursts of requests would hold the tiles up.
// This asks for H lines four steps at a time, from within a tile; for none without an address.
template <int H>
INLINE auto steadily(Lines next, idx line) {
  return [=](idx l) INLINED {
    if (!next.p) return;
    const double* const from = next.from(line, l).p;
    if (next.across)
      for (int q = 0; q < 4; ++q)
        for (int r = 0; r < H; r += 8) __builtin_prefetch(from + r + 7 + q * next.ld, 0, 2);
    else if (l % 8 == 0)
      for (int r = 0; r < H; ++r) __builtin_prefetch(from + r * next.ld, 0, 2);
  };
}

// alpha op(A) in panels of H rows, the last one filled up with zeros.
template <int H>
void pack_rows(const GemmCall& g, double* packed) {
  pack<Panels<Panel{H, 1}>>(g.m, g.k, rows_of_a(g), packed, g.k,
                            [alpha = g.alpha](auto v) { return alpha * v; });
}

// C := beta C. A zero beta does not look at C.
[[maybe_unused]] void dgemm_mscale(idx m, idx n, double beta, DMat c) {
  if (c.ld == m) m *= n, n = 1;  // short columns take longer than their elements
  for (idx j = 1; j <= n; ++j) {
    double* const column = &c(1, j);
    if (beta == 0)
      for (idx i = 0; i < m; ++i) column[i] = 0;
    else
      for (idx i = 0; i < m; ++i) column[i] *= beta;
  }
}
INLINE void apply_beta(const GemmCall& g) {
  if (g.beta != 1) dgemm_mscale(g.m, g.n, g.beta, g.c);
}

}  // namespace
