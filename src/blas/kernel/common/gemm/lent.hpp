// The product of a kernel set that lends its packing routines to the threaded driver.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/variants.hpp"

namespace {

// The depth of a block where `full` is the most: a depth below twice that is cut in halves.
constexpr idx block_depth(idx k, idx full, idx unit = 1) {
  if (k == full || k >= 2 * full) return full;
  return k <= 256 ? max(128, round_up(k, unit)) : round_up(k / 2, unit);
}

// Facts::small(call) computes the products that are not worth packing and tells whether it did.
template <class Facts>
struct LentProduct : BlockedProduct<Facts> {
  using BlockedProduct<Facts>::mr, BlockedProduct<Facts>::nr, BlockedProduct<Facts>::pack_a;
  using BlockedProduct<Facts>::pack_b, BlockedProduct<Facts>::multiply_all;
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  // C := beta C as far as the product does not do it. False when nothing is left to do.
  static bool scaled(idx m, idx n, idx k, double alpha, double beta, DMat c) {
    const bool product = alpha != 0 && k > 0;
    if (beta != 1 && (beta != 0 || !product)) dgemm_mscale(m, n, beta, c);
    return product;
  }

  static void xdgemm(GEMM_ARGUMENTS) {
    if (m < 1 || n < 1) return;
    if (Facts::small({ta, tb, m, n, k, alpha, a, b, beta, c})) return;
    if (!scaled(m, n, k, alpha, beta, c)) return;
    const Factors f{{a.p, a.ld, ta == NoTrans}, {b.p, b.ld, tb != NoTrans}, false, false};
    multiply_all(m, n, k, alpha, f, beta == 0, c, Facts::blocks(m, n, k));
  }

  // --- the descriptor ---

  static int dgemm_api_support() { return 1; }
  static void dgemm_zero_desc(GemmDescriptor& desc) { desc = {}; }
  static void dgemm_get_optimal_kernel(GemmDescriptor& desc) {
    desc.versions = Facts::versions;
    desc.mr = mr, desc.nr = nr, desc.kr = Facts::kr;
    desc.get_blks_size = [](idx m, idx n, idx k, GemmDescriptor& desc) {
      const Blocks block = Facts::blocks(m, n, k);
      desc.mb = block.m;
      if (desc.nb == 0) desc.nb = block.n;
      if (desc.kb == 0) desc.kb = block.k;
    };
    desc.pack_a[0] = [](idx rows, idx depth, CMat a, double* packed, idx panel, double alpha) {
      pack_a(rows, depth, {a.p, a.ld, true}, packed, panel / mr, alpha);
    };
    desc.pack_a[1] = [](idx rows, idx depth, CMat a, double* packed, idx panel, double alpha) {
      pack_a(rows, depth, {a.p, a.ld, false}, packed, panel / mr, alpha);
    };
    desc.pack_b[0] = [](idx depth, idx columns, CMat b, double* packed, idx panel) {
      pack_b(depth, columns, {b.p, b.ld, false}, packed, panel / nr);
    };
    desc.pack_b[1] = [](idx depth, idx columns, CMat b, double* packed, idx panel) {
      pack_b(depth, columns, {b.p, b.ld, true}, packed, panel / nr);
    };
  }
  static void dgemm_set_blks_size(idx mb, idx nb, idx kb, GemmDescriptor& desc) {
    desc.mb = mb, desc.nb = nb, desc.kb = kb;
  }
  static int dgemm_get_bufs_size(int code, int mode, idx m, idx n, idx k, GemmDescriptor& desc) {
    if (code < 100 || code > 106 || (mode != 107 && mode != 108)) return 1;
    const bool clipped = mode == 107;
    const idx rows = round_up(clipped ? min(desc.mb, m) : desc.mb, mr);
    const idx columns = round_up(clipped ? min(desc.nb, n) : desc.nb, nr);
    const idx depth = round_up(clipped ? min(desc.kb, k) : desc.kb, desc.kr);
    if (code == 100 || code == 101 || code == 103 || code == 105) desc.a = {mr * depth, 8 * rows * depth, 12};
    if (code == 100 || code == 102 || code == 103 || code == 104)
      desc.b = {nr * depth, 8 * columns * depth, 12};
    return 0;
  }

  static int xdgemm_par(GEMM_ARGUMENTS, int version, GemmDescriptor& desc) {
    if (m < 1 || n < 1) return 0;
    // One of the powers of two from 2 to 256, or 0: the set's own choice.
    if (version < 0 || version > 256 || version == 1 || (version & (version - 1))) return 1;
    if (desc.mb == 0 || desc.nb == 0 || desc.kb == 0) desc.get_blks_size(m, n, k, desc);
    if (!scaled(m, n, k, alpha, beta, c)) return 0;
    const bool a_packed = version == 8 || version == 16 || version == 64;
    const bool b_packed = version == 32 || version == 64;
    const Factors f{{a.p, a.ld, ta == NoTrans}, {b.p, b.ld, tb != NoTrans}, a_packed, b_packed};
    multiply_all(m, n, k, alpha, f, beta == 0, c, {desc.mb, desc.nb, desc.kb});
    return 0;
  }
};

}  // namespace
