// The matrix product.
#pragma once

#include "blas/kernel/common/gemm/sse.hpp"

namespace {

struct Product : BdzProduct, BrcBlocks, NoDescriptor {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  static void xdgemm(GEMM_ARGUMENTS) {
    const blas::GemmCall g{ta, tb, m, n, k, alpha, a, b, beta, c};
    // Processors of other makers come here too. The two classes exclude each other, and the second question
    // is the dear one.
    if (m > 0 && n > 0 && serv::cpu_detect() == 0) {
      if (serv::cpuisbulldozer()) return xdgemm_bdz(ta, tb, m, n, k, alpha, a, b, beta, c);
      if (serv::cpuisitbarcelona()) return cut_product({3, 5, 5, 1, 1, brc_depth(k)}, add_region, g);
    }
    cut_product({2, 2, 2, 2, 4, sse_depth(k, 128)}, add_region, g);
  }

  static void xdgemm1_1_brc(GEMM_ARGUMENTS) {
    cut_product({2, 4, 4, 1, 1, brc_depth(k)}, add_region, {ta, tb, m, n, k, alpha, a, b, beta, c});
  }
  static void xdgemm0_brc(GEMM_ARGUMENTS) {
    // Small parts of B once stayed in place, with a lower limit for thin products.
    const idx least = min(n, 5000) * min(k, 256) <= 32768 ? 4 : 5;
    cut_product({least - 2, least, least, 4, 1, brc_depth(k)}, add_region,
                {ta, tb, m, n, k, alpha, a, b, beta, c});
  }
};

}  // namespace
