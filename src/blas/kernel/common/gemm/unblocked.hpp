// The matrix product on its operands in place, for what is thinner than a register tile and for the time when
// there is no work memory. With A as it stands, C takes the columns of A one after the other; with A
// transposed, each element is a dot product (dots.hpp).
#pragma once

#include "blas/kernel/common/gemm/dots.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// c + a(1) t(1) + ... + a(k) t(k), but of every eight terms the last four are summed apart.
INLINE double sum_in_halves(double c, idx k, CVec a, CVec t) {
  idx l = 1;
  for (; l + 7 <= k; l += 8) {
    double last = a(l + 4) * t(l + 4);
    for (int q = 0; q < 4; ++q) c += a(l + q) * t(l + q);
    for (int q = 5; q < 8; ++q) last += a(l + q) * t(l + q);
    c += last;
  }
  for (; l <= k; ++l) c += a(l) * t(l);
  return c;
}

constexpr idx update_depth = 256;  // the most that one pass over C takes

// W columns of C go on with the columns of A, each times alpha op(B). In the columns from `leading` on, a
// first element that lies in the middle of a 16-byte pair has an order of its own.
template <int W>
INLINE void update_in_turn(const GemmCall& g, idx leading) {
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  alignas(64) double t[update_depth * W];
  pack_lines<W>(k, columns_of_b(g), t, W, [=](auto v) { return alpha * v; });
  const auto leads = [&](idx j) {
    return Set::aligned_sums && j >= leading && sse_lead(c.from(1, j + 1).p) == 1;
  };
  double first[W];
  for (int j = 0; j < W; ++j)
    if (leads(j)) first[j] = sum_in_halves(c(1, j + 1), k, a.right(1, 1), {t + j, W});

  constexpr int L = Set::lanes;
  using Rows = std::conditional_t<L == 2, Panels<Panel{4}, Panel{2}, Panel{1}>,
                                  Panels<Panel{2 * L}, Panel{4}, Panel{2}, Panel{1}>>;
  Rows::each(m, [&]<Panel P>(idx i, idx) {
    Tile<P.width, W> sum = read<P.width, W>(c.from(i + 1, 1));
    multiply(sum, k, a.p + i, a.ld, t, W, 1);
    write(sum, P.width, W, c.from(i + 1, 1), [](auto, auto s) { return s; });
  });
  for (int j = 0; j < W; ++j)
    if (leads(j)) c(1, j + 1) = first[j];
}

// C := beta C + A (alpha op(B)).
void update_by_columns(const GemmCall& g, idx leading) {
  if (g.m < 3 || g.k < 8) leading = g.n;
  // The large operand is read along its columns, and the processor follows only so many of them at a time.
  const idx depth = g.m > 64 ? 16 : g.tb != NoTrans && g.n > 64 ? 32 : update_depth;
  idx l = 0;
  do {
    const GemmCall pass = g.steps(l, min(g.k - l, depth));
    Panels<Panel{4}, Panel{2}, Panel{1}>::each(g.n, [&]<Panel Q>(idx j, idx) {
      const GemmCall part = pass.columns(j, Q.width);
      if (l == 0) apply_beta(part);
      update_in_turn<Q.width>(part, leading - j);
    });
    l += depth;
  } while (l < g.k);
}

// dgemm_pst of the sets with a descriptor: its orders are those of columns taken in pairs.
[[maybe_unused]] void unblocked(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, round_down(g.n, 2));
  else if (g.tb == NoTrans) dots_of_column_pairs(g);
  else dots_in_groups(g);
}

// dgemm_pst_brc of every set, and dgemm_pst of those without a descriptor: all columns are treated alike.
void unblocked_brc(const GemmCall& g) {
  if (g.m < 1 || g.n < 1) return;
  if (g.ta == NoTrans) update_by_columns(g, 0);
  else dots_of_single_columns(g);
}

}  // namespace
