// The matrix product on its operands in place, for what is thinner than a register tile and for the time when
// there is no work memory.
#pragma once

#include "blas/kernel/common/gemm_pack.hpp"
#include "blas/kernel/common/gemm_tile.hpp"
#include "blas/kernel/common/gemv.hpp"

namespace {

constexpr int pair_boundary = Set::aligned_sums ? 16 : 0;

INLINE CVec column_of(Op t, CMat b, idx j) { return t == NoTrans ? b.down(1, j) : b.right(j, 1); }

// c + a(1) t(1) + ... + a(k) t(k) with t = alpha b. Of every eight terms the last four are summed apart.
INLINE double add_in_halves(idx k, double alpha, CVec a, CVec b, double c) {
  const auto add = [&](double sum, idx l) { return madd(a(l), alpha * b(l), sum); };
  idx l = 1;
  for (; l + 7 <= k; l += 8) {
    const double first = add(add(add(add(c, l), l + 1), l + 2), l + 3);
    c = first + add(add(add(a(l + 4) * (alpha * b(l + 4)), l + 5), l + 6), l + 7);
  }
  for (; l <= k; ++l) c = add(c, l);
  return c;
}

// C += A (alpha op(B)): each element takes its products one after the other.
void add_updates(Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c) {
  if (Set::aligned_sums && m >= 3 && k >= 8) {
    // The first row is of its own where it begins in the middle of a 16-byte pair.
    for (idx j = 1; j <= n; ++j) {
      const CVec column = column_of(tb, b, j);
      if (lead_to(&c(1, j), 16) > 0) c(1, j) = add_in_halves(k, alpha, a.right(1, 1), column, c(1, j));
      else gemv_n(1, k, alpha, a, column, {&c(1, j)});
    }
    a = a.from(2, 1), c = c.from(2, 1), --m;
  }
  // Eight columns at a time wait less for each other's sums than one.
  constexpr int W = 8, chunk = 64;
  idx j = 0;
  for (; j + W <= n; j += W)
    for (idx l = 0; l < k; l += chunk) {
      const idx depth = min(k - l, chunk);
      alignas(64) double t[chunk * W];
      const Lines columns{b.p, b.ld, tb != NoTrans};
      pack_lines<W>(depth, columns.from(j, l), t, W, [=](auto v) { return alpha * v; });
      Panels<Panel{Set::lanes}, Panel{1}>::each(m, [&]<Panel P>(idx i, idx) {
        const DMat tile = c.from(i + 1, j + 1);
        const double* rows = &a(i + 1, l + 1);
        if constexpr (P.width > 1) {
          Tile<P.width, W> sum = read<P.width, W>(tile);
          multiply(sum, depth, rows, a.ld, t, W, 1);
          write(sum, P.width, W, tile, [](auto, auto s) { return s; });
        } else {
          // A single row has its columns in the lanes.
          alignas(64) double row[W];
          for (int q = 0; q < W; ++q) row[q] = tile(1, q + 1);
          Tile<W, 1> sum = read<W, 1>({row, W});
          multiply(sum, depth, t, W, rows, a.ld, 1);
          write(sum, W, 1, {row, W}, [](auto, auto s) { return s; });
          for (int q = 0; q < W; ++q) tile(1, q + 1) = row[q];
        }
      });
    }
  for (; j < n; ++j) add_in_turn<Chain>(m, 1, k, alpha, a, column_of(tb, b, j + 1), {&c(1, j + 1)});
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
void put_products(Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  constexpr int W = Set::lanes;
  using First = Order<W, 2, 4 * W>;
  using Second = Order<W, 1, 4 * W>;
  using Last = Order<W, 4, 4 * W>;
  for (idx j = 1; j <= n; ++j) {
    const DVec y = c.down(1, j);
    idx i = 1;
    if (tb == NoTrans) {
      const Run<const double> x{&b(1, j)};
      const idx lead = lead_to(x.p, pair_boundary);
      for (; i + 3 <= m; i += 4) put_sums<Order<W, 1, W>, 4>(i, k, alpha, a, x, lead, beta, y);
      for (; i < m; i += 2) put_sums<Orders<First, Second>, 2>(i, k, alpha, a, x, lead, beta, y);
      if (i == m) put_sums<Last, 1>(i, k, alpha, a, x, lead, beta, y);
    } else {
      const CVec x = b.right(j, 1);
      if (beta == 0)
        for (; i <= m; ++i) put_sums<Order<1, 1, 1>, 1>(i, k, alpha, a, x, 0, beta, y);
      for (; i < m; i += 2)
        put_sums<Orders<First, Second>, 2>(i, k, alpha, a, x, lead_to(&a(1, i + 1), pair_boundary), beta, y);
      if (i == m) put_sums<Last, 1>(i, k, alpha, a, x, lead_to(&a(1, i), pair_boundary), beta, y);
    }
  }
}

}  // namespace
