// The packed matrix product: blocks of op(A) and op(B) are copied into panels and multiplied tile by tile.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm_thin.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

// Both operands as they come: the caller's matrices, or packed already.
struct Factors {
  Lines a, b;
  bool a_packed, b_packed;
};

struct Blocks {
  idx m, n, k;
};

template <class Facts>
struct BlockedProduct : PackedProduct<Facts> {
  using PackedProduct<Facts>::pack_a, PackedProduct<Facts>::pack_b;
  static constexpr idx mr = Facts::mr, nr = Facts::nr;

  // The loops over the blocks. `work` holds an A block and a B block.
  static void multiply_blocks(idx m, idx n, idx k, double alpha, const Factors& f, bool overwrite, DMat c,
                              Blocks block, double* work) {
    double* const b_area = work + block.m * block.k;
    for (idx j = 0; j < n; j += block.n)
      for (idx l = 0; l < k; l += block.k) {
        const idx width = min(n - j, block.n), depth = min(k - l, block.k);
        const Packed b = f.b_packed ? Packed{f.b.p, f.b.ld / nr}.from(j, l) : Packed{b_area, depth};
        for (idx i = 0; i < m; i += block.m) {
          const idx height = min(m - i, block.m);
          const Packed a = f.a_packed ? Packed{f.a.p, f.a.ld / mr}.from(i, l) : Packed{work, depth};
          if (!f.a_packed) pack_a(height, depth, f.a.from(i, l), work, depth, alpha);
          // A panel of B meets its first rows of A straight after it was packed, still in the first cache.
          const bool packs = !f.b_packed && i == 0;
          const idx strip = packs ? nr : width;
          for (idx s = 0; s < width; s += strip) {
            const idx columns = min(width - s, strip);
            if (packs) pack_b(depth, columns, f.b.from(j + s, l), b_area + s * depth, depth);
            PackedProduct<Facts>::multiply(height, columns, depth, a, b.from(s, 0), overwrite && l == 0,
                                           c.from(i + 1, j + s + 1));
          }
        }
      }
  }

  // C := alpha A B, or C += alpha A B. An alpha that is in a packed A already is not applied again.
  static void multiply_all(idx m, idx n, idx k, double alpha, const Factors& f, bool overwrite, DMat c,
                           Blocks block) {
    const bool own = !f.a_packed && !f.b_packed, few_rows = own && m <= 240;
    const bool few_columns = own && !few_rows && n <= (f.a.across ? 16 : 8) && (alpha == 1 || alpha == -1);
    block = {few_rows      ? round_up(m, mr)
             : few_columns ? mr
                           : min(round_up(block.m, mr), round_up(m, mr)),
             few_rows ? nr : min(round_up(block.n, nr), round_up(n, nr)), min(block.k, k)};
    // Small products work in a corner of the stack, and so do large ones, in small blocks, when there is no
    // memory.
    constexpr idx corner_size = 2048;
    alignas(64) double corner[corner_size];
    const idx size = (block.m + block.n) * block.k;
    const Scratch<double> area(size > corner_size ? size : 0);
    if (size > corner_size && serv::check_ptr(area.get(), "xgemm"))
      return multiply_blocks(m, n, k, alpha, f, overwrite, c, {mr, nr, corner_size / (mr + nr)}, corner);
    double* const work = size > corner_size ? area.get() : corner;
    if (few_rows) multiply_few_rows<Facts>(m, n, k, alpha, f.a, f.b, overwrite, c, block.k, work);
    else if (few_columns) multiply_few_columns<Facts>(m, n, k, alpha, f.a, f.b, overwrite, c, block.k, work);
    else multiply_blocks(m, n, k, alpha, f, overwrite, c, block, work);
  }

  static void dgemm_mscale(idx m, idx n, double beta, DMat c) {
    for (idx j = 1; j <= n; ++j) {
      double* p = &c(1, j);
      // A beta of 0 clears: what C held, NaN too, is never read.
      if (beta == 0)
        for (idx i = 0; i < m; ++i) p[i] = 0;
      else
        for (idx i = 0; i < m; ++i) p[i] *= beta;
    }
  }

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

// The depth of a block where `full` is the most: a depth below twice that is cut in halves.
constexpr idx block_depth(idx k, idx full, idx unit = 1) {
  if (k == full || k >= 2 * full) return full;
  return k <= 256 ? max(128, round_up(k, unit)) : round_up(k / 2, unit);
}

}  // namespace
