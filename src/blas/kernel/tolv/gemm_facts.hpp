// Promised: the matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/sse.hpp"
#include "blas/kernel/common/gemm/variants.hpp"
#include "blas/kernel/tolv/gemm_inner.hpp"

namespace {

struct TolvProduct {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  // Not inlined: small products would pay for its registers and its stack.
  [[gnu::noinline]] static void in_general(const GemmCall& g) {
    const Cuts cut{1, 1, sse_depth(g.k, 112), true};
    if (!tiled(g, sse_tiles, cut, "xdgemm", [](const GemmCall&) {})) unblocked_brc(g);
  }
  // The tiles take every row and column. What they cannot take goes unblocked with the caller's beta.
  static void xdgemm_call(const GemmCall& g) {
    if (g.m < 1 || g.n < 1) return;
    if (adds_nothing(g)) return apply_beta(g);
    if (!at_least(g, 3, 3, 3)) return unblocked_brc(g);
    if (!tiled_at_once(g, 1, 1)) in_general(g);
  }
  static constexpr auto xdgemm = with_arguments<xdgemm_call>;
};
struct Product : TolvProduct, OwnProduct<TolvProduct>, NoDescriptor {};

}  // namespace
