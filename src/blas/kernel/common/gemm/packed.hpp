// Packed operands, and their product tile by tile.
#pragma once

#include "blas/kernel/common/gemm/tile_run.hpp"

namespace {

// Where the panel that starts at a line lies: those of Unit lines are `panel_size` doubles apart, and
// narrower ones follow each other.
template <idx Unit>
INLINE idx panel_at(idx line, idx panel_size, idx depth) {
  return line / Unit * panel_size + line % Unit * depth;
}

// An operand of the kernel: packed, with its panel size for a leading dimension, or the caller's own lines.
struct Operand {
  Lines lines;
  bool packed = false;

  template <Panel P, idx Unit>
  INLINE Lines panel(idx line, idx depth) const {
    return packed ? Lines{lines.p + panel_at<Unit>(line, lines.ld, depth), P.width, true}
                  : lines.from(line, 0);
  }
};
INLINE Operand packed_at(const double* p, idx panel_size) { return {{p, panel_size, true}, true}; }

// The steps of one panel compete for a few sets of each cache.
INLINE bool crowded(Lines x) { return x.across && x.ld % 128 == 0; }

// Out of line: inside the loops over the panels each of its addresses would get a counter of its own.
template <Panel Q>
[[gnu::noinline]] void pack_scaled(idx there, idx depth, CMat a, bool across, double* panel, double factor) {
  pack_panel<Q>(there, depth, {a.p, a.ld, across}, panel, [=](auto v) { return factor * v; });
}

// The sets with vectors of two bring their kernel along (edge.hpp).
template <class Format>
constexpr bool own_kernel = requires { typename Format::Kernel; };

// A Format tells the register tile mr x nr, the unit kr of the depth, the panels Rows and Columns, and
// chains(P, Q), how the tile of two panels sums.
template <class Format>
struct PackedProduct {
  static constexpr idx mr = Format::mr, nr = Format::nr, kr = Format::kr;

  template <class P, idx Unit>
  static void pack_padded(idx lines, idx depth, const Lines& a, double* packed, idx panel_size,
                          double factor) {
    const idx padded = round_up(depth, kr), strip = crowded(a) && lines > Unit ? 8 : depth;
    for (idx l = 0; l < depth; l += strip)
      P::each(lines, [&]<Panel Q>(idx from, idx there) INLINED {
        double* const panel = packed + panel_at<Unit>(from, panel_size, padded);
        pack_scaled<Q>(there, min(depth - l, strip), {a.from(from, l).p, a.ld}, a.across, panel + l * Q.width,
                       factor);
        for (idx z = depth * Q.width; l == 0 && z < padded * Q.width; ++z) panel[z] = 0;
      });
  }
  INLINE static void pack_a(idx rows, idx depth, Lines a, double* packed, idx panel_size, double factor) {
    pack_padded<typename Format::Rows, mr>(rows, depth, a, packed, panel_size, factor);
  }
  INLINE static void pack_b(idx depth, idx columns, Lines b, double* packed, idx panel_size,
                            double factor = 1) {
    pack_padded<typename Format::Columns, nr>(columns, depth, b, packed, panel_size, factor);
  }

  // Tiles of the panels P and Q for up to `rows` rows; returns how many they took.
  template <Panel P, Panel Q>
  INLINE static idx take_rows(TileRun& run, idx rows, bool all_packed, Upcoming& upcoming) {
    const bool asks = upcoming.lines > 0;
    run.tiles = max<idx>(rows / P.width, 1), run.rows = rows, run.upcoming = upcoming;
    if (asks) {
      run.tiles = min(run.tiles, upcoming.tiles());
      upcoming.take(run.tiles);
    }
    if (run.tiles * P.width < rows) run.next_c = run.c.p + run.tiles * P.width;

    constexpr Chains order = Format::chains(P, Q);
    auto tiles = multiply_tiles<P, Q, order, Reading::Across>;
    if constexpr (Q.least == nr && kr == 1)
      if (!run.b.across) tiles = multiply_tiles<P, Q, order, Reading::Along>;
    if constexpr (P.least == mr && Q.least == nr)
      if (all_packed && !asks) tiles = multiply_tiles<P, Q, order, Reading::Packed>;
    tiles(run);
    return run.tiles * P.width;
  }

  // The product over a depth that is a multiple of kr. An operand that is not packed is one whole panel, and
  // the other one is packed. A panel of B stays in the first cache while all of A passes, and C is met down
  // its columns. The tiles ask for `first`, and when that is done, for `later`.
  static void multiply(idx m, idx n, idx k, const Operand& a, const Operand& b, const IntoC& into, DMat c,
                       Upcoming& first, Upcoming& later) {
    if constexpr (own_kernel<Format>) {
      Format::Kernel::template multiply_packed<Format>(m, n, k, {a.lines.p, a.lines.ld},
                                                       {b.lines.p, b.lines.ld}, into.beta, c);
    } else {
      TileRun run;
      run.k = k, run.into = into, run.a_apart = a.lines.ld;
      const bool all_packed = a.packed && b.packed;
      Format::Columns::each(n, [&]<Panel Q>(idx j, idx columns) INLINED {
        run.b = b.panel<Q, nr>(j, k), run.columns = columns;
        // Behind the last columns another thread may be writing. Then the rows below come next, if any.
        const double* const next_c = j + columns < n ? &c(1, j + columns + 1) : &c(m + 1, 1);
        const auto rows_from = [&]<Panel P>(idx i, idx rows) INLINED {
          run.a = a.panel<P, mr>(i, k), run.c = c.from(i + 1, j + 1), run.next_c = next_c;
          return take_rows<P, Q>(run, rows, all_packed, first.lines > 0 ? first : later);
        };
        idx i = 0;
        while (m - i >= mr) i += rows_from.template operator()<Format::Rows::widest>(i, m - i);
        Format::Rows::each(m - i, [&]<Panel P>(idx from, idx rows)
                                      INLINED { rows_from.template operator()<P>(i + from, rows); });
      });
    }
  }
  INLINE static void multiply(idx m, idx n, idx k, CMat a, CMat b, double beta, DMat c) {
    Upcoming nothing;
    multiply(m, n, k, packed_at(a.p, a.ld), packed_at(b.p, b.ld), {beta}, c, nothing, nothing);
  }
};

}  // namespace
