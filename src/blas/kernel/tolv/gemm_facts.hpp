// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/sse.hpp"

namespace {

struct TolvProduct {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  static void xdgemm(GEMM_ARGUMENTS) {
    const blas::GemmCall g{ta, tb, m, n, k, alpha, a, b, beta, c};
    if (alpha != 0 && min(m, min(n, k)) < 3) return unblocked(g);
    cut_product({3, 3, 3, 1, 1, sse_depth(k, 112), true}, add_region, g);
  }
};
struct Product : TolvProduct, OwnProduct<TolvProduct>, NoDescriptor {};

}  // namespace
