// The packed matrix product: blocks of op(A) and op(B) are copied into panels and multiplied tile by tile.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm/packed.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

// Both operands as they come: the caller's matrices, or packed already, with their panel sizes for leading
// dimensions. Then the depth is one block.
struct Factors {
  Lines a, b;
  bool a_packed, b_packed;
};

struct Blocks {
  idx m, n, k;
};

// Calls work(area) with room for `size` doubles. Small products work in a corner of the stack. False, after
// one report, when there is no memory.
template <class Work>
INLINE bool with_area(idx size, Work work) {
  constexpr idx corner_size = 4096;
  alignas(64) double corner[corner_size];
  double* const area = size <= corner_size ? corner : static_cast<double*>(serv::allocate(8 * size, 128));
  if (area != corner && serv::check_ptr(area, "xgemm")) return false;
  work(area);
  if (area != corner) serv::deallocate(area);
  return true;
}

template <class Format>
struct BlockedProduct : PackedProduct<Format> {
  using Kernel = PackedProduct<Format>;
  using Kernel::mr, Kernel::nr, Kernel::kr;

  // The loops over the blocks. `work` holds an A block and a B block.
  static void multiply_blocks(idx m, idx n, idx k, double alpha, const Factors& f, double beta, DMat c,
                              Blocks block, double* work) {
    double* const b_area = work + (f.a_packed ? 0 : block.m * round_up(block.k, kr));
    for (idx j = 0; j < n; j += block.n)
      for (idx l = 0; l < k; l += block.k) {
        const idx width = min(n - j, block.n), depth = min(k - l, block.k), padded = round_up(depth, kr);
        const CMat b = f.b_packed ? CMat{f.b.p + j / nr * f.b.ld, f.b.ld} : CMat{b_area, nr * padded};
        for (idx i = 0; i < m; i += block.m) {
          const idx height = min(m - i, block.m);
          const CMat a = f.a_packed ? CMat{f.a.p + i / mr * f.a.ld, f.a.ld} : CMat{work, mr * padded};
          if (!f.a_packed) Kernel::pack_a(height, depth, f.a.from(i, l), work, a.ld, alpha);
          // A panel of B meets its first rows of A straight after it was packed, still in the first cache.
          const bool packs = !f.b_packed && i == 0;
          const idx strip = packs ? nr : width;
          for (idx s = 0; s < width; s += strip) {
            const idx columns = min(width - s, strip);
            if (packs) Kernel::pack_b(depth, columns, f.b.from(j + s, l), b_area + s * padded, b.ld);
            Kernel::multiply(height, columns, padded, a, b.from(1, s / nr + 1), l == 0 ? beta : 1,
                             c.from(i + 1, j + s + 1));
          }
        }
      }
  }

  // C := alpha A B + beta C, with a sum of its own for each `depth` steps. An alpha that is in a packed A
  // already is not applied again. False, with C as it was, when there is no memory.
  static bool multiply_all(idx m, idx n, idx k, double alpha, const Factors& f, double beta, DMat c,
                           idx depth) {
    const Blocks block{round_up(min(Format::block_rows, m), mr), round_up(min<idx>(4096, n), nr),
                       min(depth, k)};
    return with_area((!f.a_packed * block.m + !f.b_packed * block.n) * round_up(block.k, kr),
                     [&](double* work) { multiply_blocks(m, n, k, alpha, f, beta, c, block, work); });
  }
};

}  // namespace
