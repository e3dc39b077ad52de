// The diagonal blocks of a symmetric update of rank k. Every element is a sum along two rows of op(A), which
// are copied side by side for it.
#pragma once

#include "blas/kernel/common/gemm_pack.hpp"
#include "blas/kernel/common/sum.hpp"
#include "blas/kernel/common/sym_triangle.hpp"
#include "sym_facts.hpp"

namespace {

constexpr idx diagonal_order = 32, diagonal_depth = 72;
using DiagonalRow = double[diagonal_depth];

// Columns l + 1 ... l + depth of the n rows of op(A).
void copy_rows(const Update& u, idx n, idx l, idx depth, DiagonalRow* x) {
  for (idx i = 0; i < n; ++i)
    for (idx p = 0; p < depth; ++p)
      x[i][p] = u.trans == NoTrans ? u.a(i + 1, l + p + 1) : u.a(l + p + 1, i + 1);
}

// The sums of R rows with two columns, lane by lane.
template <int R>
INLINE void tile_sums(idx depth, const DiagonalRow* rows, const DiagonalRow* columns, double (&sum)[2][R]) {
  constexpr int W = Set::lanes;
  V<W> part[2][R]{};
  idx p = 0;
  for (; p + W <= depth; p += W) {
    const V<W> b[2] = {load<W>(columns[0] + p), load<W>(columns[1] + p)};
    for (int r = 0; r < R; ++r) {
      const V<W> a = load<W>(rows[r] + p);
      for (int j = 0; j < 2; ++j) part[j][r] = madd(a, b[j], part[j][r]);
    }
  }
  for (int j = 0; j < 2; ++j)
    for (int r = 0; r < R; ++r) {
      sum[j][r] = fold<W>(part[j][r]);
      for (idx q = p; q < depth; ++q) sum[j][r] = madd(rows[r][q], columns[j][q], sum[j][r]);
    }
}
// Other elements add the products of two neighbours first. These pairs are summed in an order of their own,
// and what does not fill its blocks in a second one.
template <class Blocks, class Rest>
INLINE double pair_sum(idx depth, const double* x, const double* y) {
  double pairs[diagonal_depth / 2];
  const double one = 1;
  for (idx q = 0; q < depth / 2; ++q) pairs[q] = x[2 * q] * y[2 * q] + x[2 * q + 1] * y[2 * q + 1];
  const idx whole = round_down(depth / 2, Blocks::block);
  double sum = ordered_sum<Blocks>(whole, Run<const double>{pairs}, CVec{&one, 0}, 0);
  sum = ordered_sum<Rest>(depth / 2 - whole, Run<const double>{pairs + whole}, CVec{&one, 0}, sum);
  return depth % 2 ? madd(x[depth - 1], y[depth - 1], sum) : sum;
}

// Columns go in pairs, from the right in an upper triangle and from the left in a lower one. A pair has one
// element that only one of its columns owns; of the rows that both own, the 4 x 2 tiles take as many as they
// can, those farthest from the diagonal.
void update_diagonal(const Update& u, idx n) {
  DiagonalRow x[diagonal_order];
  for (idx l = 0; l < u.k; l += diagonal_depth) {
    const idx depth = min(u.k - l, diagonal_depth);
    copy_rows(u, n, l, depth, x);
    const double beta = l == 0 ? u.beta : 1;
    const auto put = [&](idx i, idx j, double sum) {
      double& c = u.c(i + 1, j + 1);
      c = beta == 0 ? u.alpha * sum : madd(beta, c, u.alpha * sum);
    };
    for (idx pair = 0; pair < n; pair += 2) {
      const bool upper = u.uplo == Upper;
      const idx left = upper ? n - 2 - pair : pair, lone = upper ? left + 1 : left;
      const idx shared = upper ? left + 1 : n - left - 1, singles = upper ? (shared - 1) % 4 + 1 : shared % 4;
      put(lone, lone, pair_sum<Sym::LonePairs, Sym::LoneRest>(depth, x[lone], x[lone]));
      if (shared <= 0) continue;
      const idx single = upper ? shared - singles : left + 1, tile = upper ? 0 : left + 1 + singles;
      for (idx i = single; i < single + singles; ++i)
        for (idx j = left; j < left + 2; ++j)
          put(i, j, pair_sum<Sym::RowPairs, Order<1, 1, 1>>(depth, x[i], x[j]));
      for (idx i = tile; i < tile + shared - singles; i += 4) {
        double sum[2][4];
        tile_sums(depth, x + i, x + left, sum);
        for (idx j = 0; j < 2; ++j)
          for (idx r = 0; r < 4; ++r) put(i + r, left + j, sum[j][r]);
      }
    }
  }
}

void update_order4(const Update& u) { update_diagonal(u, 4); }

// Diagonal blocks of order 32; a shorter one stands last in an upper triangle and first in a lower one.
void update_unblocked(const Update& u, idx n) {
  const idx first = u.uplo == Lower && n % diagonal_order > 0 ? n % diagonal_order : diagonal_order;
  for (idx i = 1, order = first; i <= n; i += order, order = diagonal_order) {
    order = min(order, n - i + 1);
    update_diagonal(u.from(i), order);
    u.beside(i, order, n);
  }
}

}  // namespace
