// Products with few rows, few columns and many steps. The latency of their sums decides, so as many as the
// registers hold run side by side.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"

namespace {

// Each element is one chain through all steps.
class FewByFew {
 public:
  INLINE static bool suits(const BlockedCall& g) {
    return g.into.chained && g.m <= 8 && g.n <= most && g.k > strip;
  }
  static void multiply(const BlockedCall& g) {
    const idx width = g.n <= widest ? g.n : (g.n + 1) / 2;
    const Tiles& all = g.b.factor != 1    ? tiles<Reading::Packed>
                       : g.b.lines.across ? tiles<Reading::Across>
                                          : tiles<Reading::Along>;
    for (idx j = 0; j < g.n; j += width) all.add[g.m > 4][min(g.n - j, width) - 1](g, j);
  }

 private:
  // A tile has as many columns as the registers have sums for. Eight in two tiles are slower than packed
  // ones.
  static constexpr int most = Set::lanes == 8 ? 8 : 7, widest = Set::lanes == 8 ? 8 : 6;
  // Steps that are copied at a time. The processor copies the next ones while the chains of these still run.
  static constexpr idx strip = 32;

  // All rows of W columns from column j on.
  template <Reading How, int H, int W>
  [[gnu::noinline]] static void add_all(const BlockedCall& g, idx j) {
    alignas(64) double x[strip * H], y[How == Reading::Packed ? strip * W : 1];
    const DMat c = g.c.from(1, j + 1);
    Tile<H, W> t{};
    if (g.into.beta != 0) {
      t = read<H, W>(c, g.m);
      scale(t, g.into.beta);
    }
    SINGLY for (idx l = 0; l < g.k; l += strip) {
      const idx steps = min(g.k - l, strip);
      const Lines b = g.b.lines.from(j, l);
      pack_lines<H>(steps, g.a.lines.from(0, l), x, H, [&](auto v) { return g.a.factor * v; }, g.m);
      if constexpr (How == Reading::Packed) {
        pack_lines<W>(steps, b, y, W, [&](auto v) { return g.b.factor * v; });
        ::multiply(t, steps, x, H, y, W, 1);
      } else if constexpr (How == Reading::Across) {
        ::multiply(t, steps, x, H, b.p, b.ld, 1);
      } else {
        ::multiply(t, steps, x, H, b.p, 1, b.ld);
      }
    }
    if (g.into.factor != 1) scale(t, g.into.factor);
    write(t, g.m, W, c, [](auto, auto sum) { return sum; });
  }

  // For up to four and up to eight rows, and each number of columns.
  struct Tiles {
    void (*add[2][widest])(const BlockedCall&, idx);
  };
  template <Reading How>
  static constexpr Tiles tiles = []<int... W>(Indices<int, W...>) {
    return Tiles{{{add_all<How, 4, W + 1>...}, {add_all<How, 8, W + 1>...}}};
  }(__make_integer_seq<Indices, int, widest>{});
};

// What the packed product gives, where each block of the depth has a sum of its own, in one chain or in two.
template <class Format>
class FewInBlocks {
 public:
  // Each `depth` steps have a sum of their own.
  INLINE static bool suits(const GemmCall& g, idx depth) {
    return g.m < height && g.n < height && g.k >= 64 && depth <= most;
  }
  [[gnu::noinline]] static void multiply(const BlockedCall& g, idx depth) {
    alignas(64) double x[most * height];
    const double factor = g.a.factor * g.b.factor;  // one of them is 1 or -1
    Block block{x, 0, {}, g.into.beta, g.c};
    for (idx l = 0; l < g.k; l += depth, block.beta = 1) {
      block.steps = min(g.k - l, depth), block.b = g.b.lines.from(0, l);
      pack_lines<height>(
          block.steps, g.a.lines.from(0, l), x, height, [=](auto v) { return factor * v; }, g.m);
      if (block.b.across) add_all<Reading::Across>(g.m, g.n, block);
      else add_all<Reading::Along>(g.m, g.n, block);
    }
  }

 private:
  static constexpr int height = 8, most = 256;

  struct Block {
    const double* x;  // the rows of op(A), side by side
    idx steps;
    Lines b;
    double beta;
    DMat c;
  };

  // The rows that sum alike beside a panel of columns go together.
  template <Reading How>
  INLINE static void add_all(idx m, idx n, const Block& block) {
    Format::Columns::each(n, [&]<Panel Q>(idx j, idx) INLINED {
      Span one{}, two{};
      Format::Rows::each(m, [&]<Panel P>(idx i, idx rows) INLINED {
        Span& alike = Format::chains(P, Q).count == 2 ? two : one;
        if (alike.n == 0) alike.from = i;
        alike.n += rows;
      });
      if (one.n > 0) add_rows<How, Chains{}, Q.width>(one, j, block);
      if (two.n > 0) add_rows<How, Chains{2, 4}, Q.width>(two, j, block);
    });
  }
  template <Reading How, Chains Order, int W>
  INLINE static void add_rows(Span rows, idx j, const Block& block) {
    if (rows.n > 4) {
      constexpr int width = min(W, 4 / Order.count);  // more sums would not fit into the registers
      for (int q = 0; q < W; q += width) add<How, Order, 8, width>(rows, j + q, block);
    } else if (rows.n > 2) add<How, Order, 4, W>(rows, j, block);
    else if (rows.n == 2) add<How, Order, 2, W>(rows, j, block);
    else add<How, Order, 1, W>(rows, j, block);
  }
  template <Reading How, Chains Order, int H, int W>
  [[gnu::noinline]] static void add(Span rows, idx j, const Block& block) {
    const Lines b = block.b.from(j, 0);
    const double* const x = block.x + rows.from;
    Tile<H, W> t{};
    if constexpr (How == Reading::Across) multiply_in_chains<Order>(t, block.steps, x, height, b.p, b.ld, 1);
    else multiply_in_chains<Order>(t, block.steps, x, height, b.p, 1, b.ld);
    const DMat c = block.c.from(rows.from + 1, j + 1);
    if (block.beta == 0) write(t, rows.n, W, c, [](auto, auto sum) { return 0 + sum; });
    else write(t, rows.n, W, c, [beta = block.beta](auto old, auto sum) { return beta * old + sum; });
  }
};

}  // namespace
