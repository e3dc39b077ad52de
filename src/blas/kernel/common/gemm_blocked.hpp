// The packed matrix product: blocks of op(A) and op(B) are copied into panels and multiplied tile by tile.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm_pack.hpp"
#include "blas/kernel/common/gemm_tile.hpp"
#include "blas/kernel/gemm_descriptor.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

void dgemm_mscale(idx m, idx n, double beta, DMat c) {
  for (idx j = 1; j <= n; ++j) {
    double* p = &c(1, j);
    // A beta of 0 clears: what C held, NaN too, is never read.
    if (beta == 0)
      for (idx i = 0; i < m; ++i) p[i] = 0;
    else
      for (idx i = 0; i < m; ++i) p[i] *= beta;
  }
}

// The product of one kernel set by its facts: the panels RowPanels and ColumnPanels, `two_chains(h, w)`, the
// tile and the rules for the cache blocks.
template <class Facts>
struct BlockedProduct {
  static constexpr auto dgemm_mscale = ::dgemm_mscale;

  // C += A B, or C := A B, of packed operands whose line i begins at i * a_depth and i * b_depth.
  static void multiply_packed(idx m, idx n, idx k, const double* a, idx a_depth, const double* b, idx b_depth,
                              bool overwrite, DMat c) {
    Facts::RowPanels::each(m, [&]<Panel P>(idx i, idx rows) {
      Facts::ColumnPanels::each(n, [&]<Panel Q>(idx j, idx columns) {
        Tile<P.used, Q.used> t{};
        const double *pa = a + i * a_depth, *pb = b + j * b_depth;
        if constexpr (Facts::two_chains(P.used, Q.used)) multiply_in_two(t, k, pa, P.width, pb, Q.width, 1);
        else multiply(t, k, pa, P.width, pb, Q.width, 1);
        const DMat tile = c.from(i + 1, j + 1);
        if (overwrite) write(t, rows, columns, tile, [](auto, auto sum) { return sum; });
        else write(t, rows, columns, tile, [](auto old, auto sum) { return old + sum; });
      });
    });
  }

  static void pack_a(idx rows, idx depth, Lines a, double* packed, idx packed_depth, double alpha) {
    pack<typename Facts::RowPanels>(rows, depth, a, packed, packed_depth, [=](auto v) { return alpha * v; });
  }
  static void pack_b(idx depth, idx columns, Lines b, double* packed, idx packed_depth) {
    pack<typename Facts::ColumnPanels>(columns, depth, b, packed, packed_depth, [](auto v) { return v; });
  }

  static bool blocked(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, bool overwrite,
                      DMat c) {
    GemmDescriptor desc{};
    Facts::choose_blocks(m, n, k, desc);
    const idx mb = min(desc.mb, round_up(m, Facts::mr)), nb = min(desc.nb, round_up(n, Facts::nr)),
              kb = min(desc.kb, k);
    Scratch<double> work((mb + nb) * kb);
    if (serv::check_ptr(work.get(), "xgemm")) return false;
    double *packed_a = work.get(), *packed_b = packed_a + mb * kb;
    const Lines rows{a.p, a.ld, ta == NoTrans}, columns{b.p, b.ld, tb != NoTrans};
    for (idx i = 0; i < m; i += mb)
      for (idx l = 0; l < k; l += kb) {
        const idx height = min(m - i, mb), depth = min(k - l, kb);
        for (idx j = 0; j < n; j += nb) {
          const idx width = min(n - j, nb);
          pack_b(depth, width, columns.from(j, l), packed_b, depth);
          const auto product = [&](idx first, idx lines) {
            multiply_packed(lines, width, depth, packed_a + first * depth, depth, packed_b, depth,
                            overwrite && l == 0, c.from(i + first + 1, j + 1));
          };
          if (j > 0) {
            product(0, height);
            continue;
          }
          // A strip of A meets its first columns of B straight after it was packed, still in the first cache.
          for (idx strip = 0; strip < height; strip += Facts::mr) {
            const idx lines = min(height - strip, Facts::mr);
            pack_a(lines, depth, rows.from(i + strip, l), packed_a + strip * depth, depth, alpha);
            product(strip, lines);
          }
        }
      }
    return true;
  }

  static void xdgemm(GEMM_ARGUMENTS) {
    if (m < 1 || n < 1) return;
    if (alpha == 0 || k < 1) {
      if (beta != 1) dgemm_mscale(m, n, beta, c);
      return;
    }
    if (beta != 0 && beta != 1) dgemm_mscale(m, n, beta, c);
    if (blocked(ta, tb, m, n, k, alpha, a, b, beta == 0, c)) return;
    if (beta == 0) dgemm_mscale(m, n, 0, c);
    const Lines rows{a.p, a.ld, ta == NoTrans}, columns{b.p, b.ld, tb != NoTrans};
    for (idx j = 0; j < n; ++j)
      for (idx l = 0; l < k; ++l) {
        const double value = alpha * *columns.from(j, l).p;
        for (idx i = 0; i < m; ++i) c(i + 1, j + 1) = madd(*rows.from(i, l).p, value, c(i + 1, j + 1));
      }
  }
};

}  // namespace
