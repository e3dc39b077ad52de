// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/in_turn.hpp"
#include "blas/kernel/common/gemm/sse.hpp"
#include "blas/kernel/common/gemm/variants.hpp"
#include "blas/kernel/tolv/gemm_inner.hpp"

namespace {

struct TolvProduct {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  // The tiles take every row and column. What they cannot take goes unblocked with the caller's beta.
  static void xdgemm(GEMM_ARGUMENTS) {
    const GemmCall g{ta, tb, m, n, k, alpha, a, b, beta, c};
    if (m < 1 || n < 1) return;
    if (alpha == 0) return apply_beta(g);
    if (!at_least(g, 3, 3, 3)) return unblocked_brc(g);
    if (tiled_at_once(g, 1, 1)) return;
    const Cuts cut{1, 1, sse_depth(k, 112), true};
    if (!tiled(g, sse_tiles, cut, "xdgemm", [](const GemmCall&) {})) unblocked_brc(g);
  }
};
struct Product : TolvProduct, OwnProduct<TolvProduct>, NoDescriptor {};

}  // namespace
