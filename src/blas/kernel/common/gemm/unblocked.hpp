// The matrix product on its operands in place, for what is thinner than a register tile and for the time when
// there is no work memory. With A as it stands, C takes the columns of A one after the other; with A
// transposed, each element is a dot product (dots.hpp).
#pragma once

#include "blas/kernel/common/gemm/few_dots.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// The first element of C with its products, of every eight of which the last four are summed apart.
double sum_in_halves(const GemmCall& g) {
  const CVec a = g.a.right(1, 1), b = g.tb == NoTrans ? g.b.down(1, 1) : g.b.right(1, 1);
  const auto product = [&](idx l) { return a(l) * (g.alpha * b(l)); };
  double c = g.c(1, 1);
  idx l = 1;
  for (; l + 7 <= g.k; l += 8)
    c = (c + product(l) + product(l + 1) + product(l + 2) + product(l + 3)) +
        (product(l + 4) + product(l + 5) + product(l + 6) + product(l + 7));
  for (; l <= g.k; ++l) c += product(l);
  return c;
}

constexpr idx update_depth = 256;  // the most that one pass over C takes
constexpr idx tall = 64;           // with more rows, A is the large operand

using TileRows = std::conditional_t<Set::lanes == 2, Panels<Panel{4}, Panel{2}, Panel{1}>,
                                    Panels<Panel{2 * Set::lanes}, Panel{4}, Panel{2}, Panel{1}>>;

// W columns of C go on with the columns of A, each times alpha op(B).
template <int W>
INLINE void update_tiles(const GemmCall& g) {
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  alignas(64) double t[update_depth * W];
  pack_lines<W>(k, columns_of_b(g), t, W, [=](auto v) { return alpha * v; });
  using Rows = std::conditional_t<W <= 2, Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>, TileRows>;
  Rows::each(m, [&]<Panel P>(idx i, idx) {
    if (m > tall && i % 8 == 0)  // doubles the rate when A comes from memory
      for (idx l = 0; l < k; ++l) __builtin_prefetch(a.p + i + 64 + l * a.ld);
    Tile<P.width, W> sum = read<P.width, W>(c.from(i + 1, 1));
    multiply(sum, k, a.p + i, a.ld, t, W, 1);
    write(sum, P.width, W, c.from(i + 1, 1), [](auto, auto s) { return s; });
  });
}

// The same for so few rows that the time goes into reading B: pairs of columns are in the lanes, and B is not
// copied.
template <int Rows, int Pairs>
[[gnu::noinline]] void update_few_rows(const GemmCall& g) {
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  V<2> sum[Rows][Pairs];
  for (int i = 0; i < Rows; ++i)
    for (int p = 0; p < Pairs; ++p) sum[i][p] = load<2>(c.right(i + 1, 1), 2 * p + 1);
  const auto add = [&](int p, idx l, V<2> pair) INLINED {
    for (int i = 0; i < Rows; ++i) {
      sum[i][p] = madd(splat<2>(a(i + 1, l)), alpha * pair, sum[i][p]);
      asm("" : "+v"(sum[i][p]));  // as in the tiles
    }
  };
  idx l = 1;
  if (tb == NoTrans) {
    for (; l < k; l += 2)
      for (int p = 0; p < Pairs; ++p) {
        if (l % 8 == 1) __builtin_prefetch(&b(l + 64, 2 * p + 1)), __builtin_prefetch(&b(l + 64, 2 * p + 2));
        V<2> steps[]{load<2>(&b(l, 2 * p + 1)), load<2>(&b(l, 2 * p + 2))};
        transpose<2>(steps);
        add(p, l, steps[0]), add(p, l + 1, steps[1]);
      }
    for (int p = 0; p < Pairs && l == k; ++p) add(p, l, load<2>(b.right(l, 1), 2 * p + 1));
  } else {
    for (; l <= k; ++l) {
      __builtin_prefetch(b.from(33, l).p);
      for (int p = 0; p < Pairs; ++p) add(p, l, load<2>(&b(2 * p + 1, l)));
    }
  }
  for (int i = 0; i < Rows; ++i)
    for (int p = 0; p < Pairs; ++p) store<2>(c.right(i + 1, 1), 2 * p + 1, sum[i][p]);
}

// In the columns from `leading` on, a first element that lies in the middle of a 16-byte pair has an order of
// its own.
template <int W>
INLINE void update_in_turn(const GemmCall& g, idx leading) {
  const auto leads = [&](idx j) { return j >= leading && sse_lead(g.c.from(1, j + 1).p) == 1; };
  double first[W];
  for (int j = 0; j < W; ++j)
    if (leads(j)) first[j] = sum_in_halves(g.columns(j, 1));
  if constexpr (W == 8) update_few_rows<1, 4>(g);
  else if (W == 4 && g.m == 2) update_few_rows<2, 2>(g);
  else if (W == 4 && g.m == 3) update_few_rows<3, 2>(g);
  else update_tiles<W>(g);
  for (int j = 0; j < W; ++j)
    if (leads(j)) g.c(1, j + 1) = first[j];
}

// C := beta C + A (alpha op(B)).
void update_by_columns(const GemmCall& g, idx leading) {
  if (g.m < 3 || g.k < 8) leading = g.n;
  // The large operand is read along its columns, and the processor follows only so many of them at a time.
  const bool down_b = g.m <= tall && g.tb == NoTrans;
  const idx short_depth = down_b || g.n <= 64 ? update_depth : 32, depth = g.m > tall ? 8 : short_depth;
  const idx width = !down_b ? g.n : g.m == 1 ? 8 : 4;
  for (idx from = 0; from < g.n; from += width)
    for (idx l = 0; l == 0 || l < g.k; l += depth) {
      const GemmCall pass = g.steps(l, min(g.k - l, depth));
      idx j = from;
      const auto take = [&]<int W>() {
        for (; j + W <= min(g.n, from + width); j += W) {
          const GemmCall part = pass.columns(j, W);
          if (l == 0) apply_beta(part);
          update_in_turn<W>(part, leading - j);
        }
      };
      if (g.m == 1) take.template operator()<8>();
      take.template operator()<4>(), take.template operator()<3>(), take.template operator()<2>(),
          take.template operator()<1>();
    }
}

// A transposed, and fewer than four steps: every order of a dot product is the sequential one, so the rows
// can go in the lanes.
void shallow_dots(const GemmCall& g) {
  constexpr idx most = 2048;
  alignas(64) double rows[3 * most];
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  for (idx from = 0; from < m; from += most) {
    const idx height = min(m - from, most);
    for (idx i = 0; i < height; ++i)
      for (idx l = 0; l < k; ++l) rows[i + l * height] = a(l + 1, from + i + 1);
    Panels<Panel{4}, Panel{1}>::each(n, [&]<Panel Q>(idx j, idx) {
      constexpr int W = Q.width;
      double x[3 * W];
      pack_lines<W>(k, columns_of_b(g).from(j, 0), x, W, [](auto v) { return v; });
      TileRows::each(height, [&]<Panel P>(idx i, idx) {
        Tile<P.width, W> t{};
        for (idx l = 0; l < min<idx>(k, 3); ++l) step<Set::fused>(t, rows + i + l * height, x + l * W, 1);
        const DMat to = c.from(from + i + 1, j + 1);
        if (beta == 0) write(t, P.width, W, to, [=](auto, auto sum) { return alpha * sum; });
        else
          write(t, P.width, W, to,
                [=](auto old, auto sum) { return madd(splat<sizeof old / 8>(beta), old, alpha * sum); });
      });
    });
  }
}

// dgemm_pst of the sets with a descriptor: its orders are those of columns taken in pairs.
[[maybe_unused]] void unblocked(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, round_down(g.n, 2));
  else if (g.k < 4) shallow_dots(g);
  else if (has_few_dots(g)) g.tb == NoTrans ? few_dots_of_column_pairs(g) : few_dots_in_groups(g);
  else if (g.tb == NoTrans) dots_of_column_pairs(g);
  else dots_in_groups(g);
}

// dgemm_pst_brc of every set, and dgemm_pst of those without a descriptor: all columns are treated alike.
void unblocked_brc(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, 0);
  else if (g.k < 4) shallow_dots(g);
  else if (has_few_dots(g) && g.tb != NoTrans) few_dots_of_single_columns(g);
  else dots_of_single_columns(g);
}

}  // namespace
