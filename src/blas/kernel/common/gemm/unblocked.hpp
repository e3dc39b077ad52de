// The matrix product on its operands in place, for what is thinner than a register tile and for the time when
// there is no work memory.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace {

INLINE CVec column_of(Op t, CMat b, idx j) { return t == NoTrans ? b.down(1, j) : b.right(j, 1); }

// Asks for W lines, to be read soon. In either layout a line of the cache holds eight neighbours, and one of
// them is met here.
template <int W>
INLINE void fetch(idx depth, Lines a) {
  for (idx l = 0; l < depth; ++l) __builtin_prefetch(a.from(l % W, l).p);
}

// Like multiply, but of every eight steps the last four are summed apart.
template <int H>
INLINE void multiply_in_halves(Tile<H, 1>& t, idx k, const double* a, idx a_step, const double* b,
                               idx b_step) {
  for (; k >= 8; k -= 8, a += 8 * a_step, b += 8 * b_step) {
    Tile<H, 1> last{};
    multiply(t, 4, a, a_step, b, b_step, 1);
    multiply(last, 4, a + 4 * a_step, a_step, b + 4 * b_step, b_step, 1);
    for (int r = 0; r < t.vectors; ++r) t.sum[0][r] = t.sum[0][r] + last.sum[0][r];
  }
  multiply(t, k, a, a_step, b, b_step, 1);
}

// A row of C, its W columns in the lanes, takes k products with the values of `a`.
template <int W>
INLINE void update_row(idx k, const double* t, const double* a, idx a_step, bool first, DVec c) {
  alignas(64) double old[W], sums[W];
  for (int q = 0; q < W; ++q) old[q] = c(q + 1);
  const auto put = [&](const Tile<W, 1>& sum) {
    write(sum, W, 1, {sums, W}, [](auto, auto s) { return s; });
  };
  Tile<W, 1> sum = read<W, 1>({old, W});
  multiply(sum, k, t, W, a, a_step, 1);
  put(sum);
  for (int q = 0; q < W; ++q) c(q + 1) = sums[q];
  if (!first) return;
  // The first element of a column that begins in the middle of a 16-byte pair has an order of its own.
  sum = read<W, 1>({old, W});
  multiply_in_halves(sum, k, t, W, a, a_step);
  put(sum);
  for (int q = 0; q < W; ++q)
    if (lead_to(&c(q + 1), 16) > 0) c(q + 1) = sums[q];
}

// W columns of C take up to `chunk` columns of A one after the other, each times alpha op(B).
constexpr idx chunk = 128;

template <int W>
INLINE void update_columns(idx m, idx k, double alpha, CMat a, Lines b, bool first, DMat c) {
  alignas(64) double t[chunk * W];
  fetch<W>(k, b.from(W, 0));  // while these are at work
  pack_lines<W>(k, b, t, W, [=](auto v) { return alpha * v; });
  if (first) update_row<W>(k, t, a.p, a.ld, true, c.right(1, 1));
  Panels<Panel{Set::lanes}, Panel{1}>::each(m - first, [&]<Panel P>(idx i, idx) {
    i += first + 1;
    if constexpr (P.width == 1) {
      update_row<W>(k, t, &a(i, 1), a.ld, false, c.right(i, 1));
    } else {
      Tile<P.width, W> sum = read<P.width, W>(c.from(i, 1));
      multiply(sum, k, &a(i, 1), a.ld, t, W, 1);
      write(sum, P.width, W, c.from(i, 1), [](auto, auto s) { return s; });
    }
  });
}

// c(i) := beta c(i) + alpha s for K rows of op(A), s their products with a column of op(B).
template <class O, int K, class X>
INLINE void put_sums(idx i, idx k, double alpha, CMat a, X x, idx lead, double beta, DVec c) {
  Run<const double> row[K];
  columns(a, i, row);
  double s[K]{};
  sum_columns<O>(k, row, x, s, lead);
  for (int q = 0; q < K; ++q) c(i + q) = beta == 0 ? alpha * s[q] : beta * c(i + q) + alpha * s[q];
}

// C := beta C + alpha A' op(B), element by element.
void put_products(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  constexpr int W = Set::lanes;
  using First = Order<W, 2, 4 * W>;
  using Second = Order<W, 1, 4 * W>;
  using Last = Order<W, 4, 4 * W>;
  Piece<2048> piece;
  for (idx j = 1; j <= n; ++j) {
    const DVec y = c.down(1, j);
    const auto rows = [&](auto x) {
      idx i = 1;
      if (tb == NoTrans) {
        const idx lead = sse_lead(&b(1, j));
        for (; i + 7 <= m; i += 8) put_sums<Order<W, 1, W>, 8>(i, k, alpha, a, x, lead, beta, y);
        for (; i + 3 <= m; i += 4) put_sums<Order<W, 1, W>, 4>(i, k, alpha, a, x, lead, beta, y);
      } else if (beta == 0) {
        for (; i <= m; ++i) put_sums<Order<1, 1, 1>, 1>(i, k, alpha, a, x, 0, beta, y);
      }
      const auto lead = [&](idx row) { return sse_lead(tb == NoTrans ? &b(1, j) : &a(1, row)); };
      for (; i < m; i += 2) put_sums<Orders<First, Second>, 2>(i, k, alpha, a, x, lead(i + 1), beta, y);
      if (i == m) put_sums<Last, 1>(i, k, alpha, a, x, lead(i), beta, y);
    };
    const CVec column = column_of(tb, b, j);
    if (tb == NoTrans) rows(Run<const double>{column.p});
    else if (k <= 2048) rows(piece.read(column, k));
    else rows(column);
  }
}

void unblocked(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  if (m < 1 || n < 1) return;
  if (ta != NoTrans) return put_products(g);
  for (idx j = 1; j <= n; ++j) scale(m, beta, c.down(1, j));
  const bool first = Set::aligned_sums && m >= 3 && k >= 8;
  const Lines columns{b.p, b.ld, tb != NoTrans};
  // Eight columns at a time wait less for each other's sums than one.
  const idx eights = round_down(n, 8);
  for (idx l = 0; l < k; l += chunk) {
    const idx depth = min(k - l, chunk);
    const CMat al = a.from(1, l + 1);
    for (idx j = 0; j < eights; j += 8)
      update_columns<8>(m, depth, alpha, al, columns.from(j, l), first, c.from(1, j + 1));
    if (first)
      for (idx j = eights; j < n; ++j)
        update_columns<1>(1, depth, alpha, al, columns.from(j, l), first, c.from(1, j + 1));
  }
  for (idx j = eights + 1; j <= n; ++j)
    add_in_turn<Chain>(m - first, 1, k, alpha, a.from(first + 1, 1), column_of(tb, b, j), {&c(first + 1, j)});
}

}  // namespace
