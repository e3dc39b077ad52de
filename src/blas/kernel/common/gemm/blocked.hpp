// The packed matrix product: blocks of op(A) and op(B) are copied into panels and multiplied tile by tile.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm/thin.hpp"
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
};

}  // namespace
