// The products for two older processor classes. A set without them answers with its own product.
#pragma once

#include "blas/kernel/kernels.hpp"

namespace {

template <class Main>
struct OwnProduct {
  static constexpr auto xdgemm_bdz = &Main::xdgemm, xdgemm_hi_thr_bdz = &Main::xdgemm,
                        xdgemm0_brc = &Main::xdgemm, xdgemm1_1_brc = &Main::xdgemm;
  static void dgemm_blk_info_bdz(idx, idx, idx, idx&, idx&, idx&, idx&, idx&, idx&) {}
  static constexpr auto dgemm_blk_info_hi_thr_bdz = dgemm_blk_info_bdz,
                        dgemm_blk_info_0_brc = dgemm_blk_info_bdz, dgemm_blk_info_1_brc = dgemm_blk_info_bdz;
};

// The sets whose product has no descriptor.
struct NoDescriptor {
  static int dgemm_api_support() { return 0; }
  static void dgemm_zero_desc(GemmDescriptor&) {}
  static void dgemm_get_optimal_kernel(GemmDescriptor&) {}
  static void dgemm_set_blks_size(idx, idx, idx, GemmDescriptor&) {}
  static int dgemm_get_bufs_size(int, int, idx, idx, idx, GemmDescriptor&) { return 0; }
  static int xdgemm_par(GEMM_ARGUMENTS, int, GemmDescriptor&) {
    return (void)ta, (void)tb, (void)m, (void)n, (void)k, (void)alpha, (void)a, (void)b, (void)beta, (void)c,
           1;
  }
};

}  // namespace
