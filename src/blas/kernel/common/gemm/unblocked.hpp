// The matrix product on its operands in place, for what is thinner than a register tile and for the time when
// there is no work memory. With A as it stands, C takes the columns of A one after the other; with A
// transposed, each element is a dot product (dots.hpp).
#pragma once

#include "blas/kernel/common/gemm/few_dots.hpp"
#include "blas/kernel/common/gemm/streamed.hpp"

namespace {

// The first element of beta C with its products, of every eight of which the last four are summed apart.
double sum_in_halves(const GemmCall& g) {
  const CVec a = g.a.right(1, 1), b = g.tb == NoTrans ? g.b.down(1, 1) : g.b.right(1, 1);
  const auto product = [&](idx l) { return a(l) * (g.alpha * b(l)); };
  double c = g.beta == 0 ? 0 : g.beta * g.c(1, 1);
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

// C := beta C + A (alpha op(B)): every element takes its products one after the other.
void update_in_turn(const GemmCall& g) {
  if (is_streamed(g, g.k)) return stream(as_chains(g), g.k);
  // The large operand is read along its columns, and the processor follows only so many of them at a time.
  const bool down_b = g.m <= tall && g.tb == NoTrans;
  const idx short_depth = down_b || g.n <= 64 ? update_depth : 32, depth = g.m > tall ? 8 : short_depth;
  const idx width = down_b ? 4 : g.n;
  for (idx from = 0; from < g.n; from += width)
    for (idx l = 0; l == 0 || l < g.k; l += depth) {
      const GemmCall pass = g.steps(l, min(g.k - l, depth)).columns(from, min(g.n - from, width));
      Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>::each(pass.n, [&]<Panel Q>(idx j, idx) {
        const GemmCall part = pass.columns(j, Q.width);
        if (l == 0) apply_beta(part);
        update_tiles<Q.width>(part);
      });
    }
}

// The same, but in the columns from `leading` on a first element that lies in the middle of a 16-byte pair
// has an order of its own.
void update_by_columns(const GemmCall& g, idx leading) {
  if (!Set::aligned_sums || g.m < 3 || g.k < 8) leading = g.n;
  constexpr idx most = 64;
  idx from = g.n <= most && leading < g.n ? 0 : leading;  // few columns are to share one pass over A
  if (from > 0) update_in_turn(g.columns(0, from));
  for (; from < g.n; from += most) {
    const GemmCall part = g.columns(from, min(g.n - from, most));
    const auto leads = [&](idx j) { return from + j >= leading && sse_lead(&part.c(1, j + 1)) == 1; };
    double first[most];
    for (idx j = 0; j < part.n; ++j)
      if (leads(j)) first[j] = sum_in_halves(part.columns(j, 1));
    update_in_turn(part);
    for (idx j = 0; j < part.n; ++j)
      if (leads(j)) part.c(1, j + 1) = first[j];
  }
}

// Up to this depth every order of a dot product is the sequential one.
constexpr idx sequential_depth = 3;
INLINE bool has_shallow_dots(const GemmCall& g) {
  return g.k >= 1 && g.k <= sequential_depth && goes_as_dots(g);
}

// dgemm_pst of the sets with a descriptor: its orders are those of columns taken in pairs.
[[maybe_unused]] void unblocked(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, round_down(g.n, 2));
  else if (has_shallow_dots(g)) multiply_shallow(as_dots(g));
  else if (g.tb == NoTrans) is_thin(g) ? few_dots_of_column_pairs(g) : dots_of_column_pairs(g);
  else dots_in_groups(g);
}

// dgemm_pst_brc of every set, and dgemm_pst of those without a descriptor: all columns are treated alike.
void unblocked_brc(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, 0);
  else if (has_shallow_dots(g) || (g.tb != NoTrans && g.beta == 0 && is_thin(g))) stream(as_dots(g), g.k);
  else dots_of_single_columns(g);
}

// An unblocked product, where C takes its beta first. Dot products of up to `sequential` steps do both in one
// pass.
INLINE void after_beta(GemmCall g, void product(const GemmCall&), idx sequential) {
  if (g.ta == NoTrans) return product(g);  // begins with that itself
  if (is_shallow(g) && g.k <= sequential) return multiply_shallow(blocked_call(g, 1, 1, {g.beta, g.alpha}));
  apply_beta(g);
  g.beta = 1;
  product(g);
}

}  // namespace
