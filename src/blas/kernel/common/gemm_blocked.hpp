// The packed matrix product: blocks of op(A) and op(B) are copied into panels and multiplied tile by tile.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm_nocopy.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

// A packed operand: the panel that starts at a line lies line * depth doubles on. The product takes its steps
// of the depth from `first` on.
struct Packed {
  const double* p;
  idx depth, first = 0;

  template <Panel P>
  INLINE const double* at(idx line) const {
    return p + line * depth + first * P.width;
  }
  INLINE Packed from(idx line, idx step) const { return {p + line * depth, depth, first + step}; }
};

// Both operands as they come: the caller's matrices, or packed already.
struct Factors {
  Lines a, b;
  bool a_packed, b_packed;
};

struct Blocks {
  idx m, n, k;
};

// The packed product by the facts of a kernel set: its tile mr x nr, the panels Rows and Columns, and
// two_chains(h, w), the tiles that sum even and odd steps apart.
template <class Facts>
struct BlockedProduct {
  static constexpr idx mr = Facts::mr, nr = Facts::nr;
  // Sums go on from what C holds, instead of being added to it at the end of each block.
  static constexpr bool chained = requires { Facts::chained; };

  // C += A B, or C := A B. A panel of B stays in the first cache while all of A passes, and C is met down its
  // columns.
  static void multiply_packed(idx m, idx n, idx k, Packed a, Packed b, bool overwrite, DMat c) {
    Facts::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
      Facts::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
        const DMat tile = c.from(i + 1, j + 1);
        // Chains wait for C, so they have the next tile fetched instead of this one.
        prefetch<P.used, Q.used>(chained ? tile.from(P.used + 1, 1) : tile, columns);
        Tile<P.used, Q.used> t{};
        if constexpr (chained) t = read<P.used, Q.used>(tile);
        if constexpr (Facts::two_chains(P.used, Q.used))
          multiply_in_two<4>(t, k, a.at<P>(i), P.width, b.at<Q>(j), Q.width, 1);
        else {
          // The next panel of B comes from the third cache a line at a time while this one is at work: its
          // first lines during the first tile, and so on.
          const double* next = b.at<Q>(j) + Q.width * k + min(i / P.width * 2 * k, (Q.width - 2) * k);
          multiply(t, k, a.at<P>(i), P.width, b.at<Q>(j), Q.width, 1,
                   [=](idx l) { __builtin_prefetch(next + 2 * l, 0, 2); });
        }
        if (overwrite || chained) write(t, rows, columns, tile, [](auto, auto sum) { return sum; });
        else write(t, rows, columns, tile, [](auto old, auto sum) { return old + sum; });
      });
    });
  }

  static void pack_a(idx rows, idx depth, Lines a, double* packed, idx packed_depth, double alpha) {
    pack<typename Facts::Rows>(rows, depth, a, packed, packed_depth, [=](auto v) { return alpha * v; });
  }
  static void pack_b(idx depth, idx columns, Lines b, double* packed, idx packed_depth) {
    pack<typename Facts::Columns>(columns, depth, b, packed, packed_depth, [](auto v) { return v; });
  }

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
            multiply_packed(height, columns, depth, a, b.from(s, 0), overwrite && l == 0,
                            c.from(i + 1, j + s + 1));
          }
        }
      }
  }

  // Without work memory the same loops run in a corner of the stack.
  [[gnu::noinline]] static void multiply_on_stack(idx m, idx n, idx k, double alpha, const Factors& f,
                                                  bool overwrite, DMat c) {
    alignas(64) double work[2048];
    multiply_blocks(m, n, k, alpha, f, overwrite, c, {mr, nr, 2048 / (mr + nr)}, work);
  }

  // C := alpha A B, or C += alpha A B. An alpha that is in a packed A already is not applied again.
  static void multiply_all(idx m, idx n, idx k, double alpha, const Factors& f, bool overwrite, DMat c,
                           Blocks block) {
    block = {min(round_up(block.m, mr), round_up(m, mr)), min(round_up(block.n, nr), round_up(n, nr)),
             min(block.k, k)};
    const Scratch<double> work((block.m + block.n) * block.k);
    if (serv::check_ptr(work.get(), "xgemm")) multiply_on_stack(m, n, k, alpha, f, overwrite, c);
    else multiply_blocks(m, n, k, alpha, f, overwrite, c, block, work.get());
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
    if constexpr (requires { Facts::thin; })
      if (multiplied_in_place<Facts>(ta, tb, m, n, k, alpha, a, b, beta, c)) return;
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
