// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/sse.hpp"
#include "blas/kernel/common/gemm/variants.hpp"
#include "blas/kernel/def/gemm_inner.hpp"

namespace {

struct Product : BdzProduct, BrcBlocks, NoDescriptor {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  // Not inlined: small products would pay for its registers and its stack.
  [[gnu::noinline]] static void in_general(const GemmCall& g) {
    framed(g, at_least(g, 2, 2, 2) ? &sse_tiles : nullptr,
           {.rows = 2, .columns = 4, .depth = sse_depth(g.k, 128), .rest_in_one = g.ta == NoTrans});
  }
  static void xdgemm_call(const GemmCall& g) {
    if (g.m < 1 || g.n < 1) return;
    // Processors of other makers come here too.
    if (!serv::arvon_cpu_true() && serv::cpu_detect() == Code::Def) {
      if (serv::cpuisitbarcelona()) return brc(1, 0, g);
      if (serv::cpuisbulldozer()) return bdz<256>(g);
    }
    if (g.k < 2 || !tiled_at_once(g, 2, 4)) in_general(g);
  }
  static constexpr auto xdgemm = with_arguments<xdgemm_call>;

  // The four frames of the brc class. The tiles of family 1 take every row, those of family 0 whole fours;
  // the second digit moves the limit for thin products.
  static void brc(int family, int digit, const GemmCall& g) {
    const bool tiles = digit == 1 ? at_least(g, 2, 4, 4) : at_least(g, 3, 5, 5);
    framed(g, tiles ? &sse_tiles : nullptr, {family == 1 ? 1 : 4, 1, brc_depth(g.k)});
  }
  template <int Family, int Digit>
  static void xdgemm_brc(GEMM_ARGUMENTS) {
    brc(Family, Digit, {ta, tb, m, n, k, alpha, a, b, beta, c});
  }
  static constexpr auto xdgemm1_1_brc = xdgemm_brc<1, 1>, xdgemm1_brc = xdgemm_brc<1, 0>;
  static void xdgemm0_brc(GEMM_ARGUMENTS) {
    brc(0, min(n, 5000) * min(k, 256) <= 32768, {ta, tb, m, n, k, alpha, a, b, beta, c});
  }
};

}  // namespace
