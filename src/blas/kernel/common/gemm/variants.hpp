// The products for two older processor classes, bdz and brc, and what a set without a descriptor answers.
#pragma once

#include "blas/kernel/common/gemm/frame.hpp"

namespace {

// A product by its 13 arguments.
template <void Product(const GemmCall&)>
void with_arguments(GEMM_ARGUMENTS) {
  Product({ta, tb, m, n, k, alpha, a, b, beta, c});
}

INLINE void set_if_zero(idx& block, idx value) {
  if (block == 0) block = value;
}

// Null on a processor that cannot fuse.
INLINE const blas::GemmTiles* fused_tiles() {
  const serv::FmaEncoding encoding = serv::fma_encoding();
  return encoding == serv::Fma3 ? &blas::fma3::gemm : encoding == serv::Fma4 ? &blas::fma4::gemm : nullptr;
}

// Fused multiply-adds, whatever the set itself does. Threads and caches ask for blocks of 256 steps or, for
// 16 threads and more (hi_thr), of 80.
struct BdzProduct {
  template <idx Full>
  static constexpr idx bdz_depth(idx k) {
    if (k < Full) return max(128, round_up(k, 2));
    return k == Full || k >= 2 * Full ? Full : round_up(k / 2, 2);
  }
  template <idx Full>
  static void blocks(idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr, idx& kr) {
    mr = 12, nr = 4, kr = 2;
    set_if_zero(kb, bdz_depth<Full>(k));
    set_if_zero(mb, min(504, round_up(m, mr)));
    set_if_zero(nb, min(5000, max(n, nr)));
  }
  template <idx Full>
  static void bdz(const GemmCall& g) {
    framed(g, at_least(g, 12, 4, 2) ? fused_tiles() : nullptr, {12, 4, bdz_depth<Full>(g.k)});
  }
  static constexpr auto xdgemm_bdz = with_arguments<bdz<256>>, xdgemm_hi_thr_bdz = with_arguments<bdz<80>>;
  static constexpr auto dgemm_blk_info_bdz = blocks<256>, dgemm_blk_info_hi_thr_bdz = blocks<80>;
};

// Blocks for caches of their time: 0 for many columns, 1 for few.
struct BrcBlocks {
  static constexpr idx brc_depth(idx k) {
    if (k < 256) return max(128, round_up(k, 4));
    return k == 256 || k >= 512 ? 256 : round_up(k / 2, 4);
  }
  static void dgemm_blk_info_0_brc(idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr,
                                   idx& kr) {
    mr = nr = kr = 4;
    kb = brc_depth(k);
    mb = min(round_down(61440 / kb, 8), max(m, 4));
    nb = min(5000, max(n, 4));
  }
  static void dgemm_blk_info_1_brc(idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr,
                                   idx& kr) {
    mr = nr = kr = 4;
    set_if_zero(kb, brc_depth(k));
    set_if_zero(mb, min(128, round_up(m, 4)));
    set_if_zero(nb, min(384, max(n, 4)));
  }
};

// The sets that the brc class never takes answer with their own product.
template <class Main>
struct OwnProduct : BdzProduct, BrcBlocks {
  static constexpr auto xdgemm0_brc = Main::xdgemm, xdgemm1_1_brc = Main::xdgemm;
};

// Without a descriptor each thread calls the product on its part of C.
struct NoDescriptor {
  static constexpr auto dgemm_pst = &unblocked_brc;
  static int dgemm_api_support() { return 0; }
  static void dgemm_zero_desc(GemmDescriptor&) {}
  static void dgemm_get_optimal_kernel(GemmDescriptor&) {}
  static void dgemm_set_blks_size(idx, idx, idx, GemmDescriptor&) {}
  static int dgemm_get_bufs_size(int, int, idx, idx, idx, GemmDescriptor&) { return 0; }
  static int xdgemm_par(Op, Op, idx, idx, idx, double, CMat, CMat, double, DMat, int, GemmDescriptor&) {
    return 0;
  }
};

}  // namespace
