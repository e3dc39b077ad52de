// The diagonal blocks of a symmetric update of rank k. Both sides of the product are the same rows of op(A),
// so one copy of them serves as both.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/common/level3/sym_triangle.hpp"
#include "blas/kernel/common/sum.hpp"

namespace {

// The depth is cut into slices, and every slice adds alpha times its sum to C.
constexpr idx slice = 72;

// f(columns of op(A) before the slice, depth, beta): beta belongs to the first slice.
template <class F>
INLINE void each_slice(const Update& u, F f) {
  for (idx l = 0; l < u.k; l += slice) f(l, min(u.k - l, slice), l == 0 ? u.beta : 1);
}

// Where the order of a sum is free, register tiles go over the triangle, W columns at a time.
template <int Order>
struct DiagonalTiles {
  static constexpr idx order = Order;      // of the blocks
  static constexpr idx uncut = 4 * Order;  // what is no larger gains nothing from the levels

  static void update(const Update& u, idx n) {
    constexpr int W = Set::lanes;
    alignas(64) double x[slice * order];
    const Lines rows{u.a.p, u.a.ld, u.trans == NoTrans};
    each_slice(u, [&](idx l, idx depth, double beta) {
      pack<Panels<Panel{order, 1}>>(n, depth, rows.from(0, l), x, 0, [](auto v) { return v; });
      const auto put = [&]<class T>(T old, T sum) {
        return beta == 0 ? u.alpha * sum : madd(T{} + beta, old, u.alpha * sum);
      };
      for (idx j = 0; j < n; j += W) {
        Tile<W, W> corner{};
        multiply_in_chains<Chains{2, 4}>(corner, depth, x + j, order, x + j, order, 1);
        double sums[W][W];
        __builtin_memcpy(sums, corner.sum, sizeof sums);
        const idx columns = min(n - j, W), below = u.uplo == Upper ? 0 : j + W;
        for (idx q = 1; q <= columns; ++q) {
          const Rows part = triangle_rows(u.uplo, q, columns);
          for (idx p = part.first; p <= part.last; ++p)
            u.c(j + p, j + q) = put(u.c(j + p, j + q), sums[q - 1][p - 1]);
        }
        using Heights = Panels<Panel{3 * W}, Panel{2 * W}, Panel{W, 1}>;
        Heights::each(u.uplo == Upper ? j : n - below, [&]<Panel P>(idx i, idx there) {
          Tile<P.used, W> t{};
          const double* side = x + below + i;
          if constexpr (P.used == W) multiply_in_chains<Chains{2, 4}>(t, depth, side, order, x + j, order, 1);
          else multiply(t, depth, side, order, x + j, order, 1);
          write(t, there, columns, u.c.from(below + i + 1, j + 1), put);
        });
      }
    });
  }
};

// Columns l + 1 ... l + depth of the first n rows of op(A), each row contiguous.
INLINE void copy_rows(const Update& u, idx n, idx l, idx depth, double (*x)[slice]) {
  const CMat a = u.trans == NoTrans ? u.a.from(1, l + 1) : u.a.from(l + 1, 1);
  pack<Panels<Panel{slice, 1}>>(depth, n, {a.p, a.ld, u.trans == Trans}, x[0], 0, [](auto v) { return v; });
}

// Elsewhere the place of an element in its block tells the order of its sum. Columns go in pairs, from the
// right in an upper triangle and from the left in a lower one. A pair has one element that only one of its
// columns owns; of the rows that both own, tiles of four rows take as many as they can, those farthest from
// the diagonal. RowPairs, LonePairs and LoneRest are the orders of the others.
template <class RowPairs, class LonePairs, class LoneRest>
struct DiagonalSums {
  static constexpr idx order = 32, uncut = 0;

  static void update(const Update& u, idx n) {
    const bool upper = u.uplo == Upper;
    double x[order][slice];
    each_slice(u, [&](idx l, idx depth, double beta) {
      copy_rows(u, n, l, depth, x);
      const auto put = [&](idx i, idx j, double sum) {
        double& c = u.c(i + 1, j + 1);
        c = beta == 0 ? u.alpha * sum : madd(beta, c, u.alpha * sum);
      };
      for (idx pair = 0; pair < n; pair += 2) {
        const idx left = upper ? n - 2 - pair : pair, lone = upper ? left + 1 : left;
        put(lone, lone, pair_sum<LonePairs, LoneRest>(depth, x[lone], x[lone]));
        const idx shared = upper ? left + 1 : n - left - 1;
        if (shared == 0) continue;
        const idx single = upper ? (shared - 1) % 4 + 1 : shared % 4;
        const idx rows = upper ? shared - single : left + 1, tiles = upper ? 0 : left + 1 + single;
        for (idx i = rows; i < rows + single; ++i)
          for (idx j = left; j < left + 2; ++j)
            put(i, j, pair_sum<RowPairs, Order<1, 1, 1>>(depth, x[i], x[j]));
        for (idx i = tiles; i < tiles + shared - single; i += 4) {
          double sum[2][4];
          tile_sums(depth, x + i, x + left, sum);
          for (idx j = 0; j < 2; ++j)
            for (idx r = 0; r < 4; ++r) put(i + r, left + j, sum[j][r]);
        }
      }
    });
  }

 private:
  static void tile_sums(idx depth, const double (*rows)[slice], const double (*columns)[slice],
                        double (&sum)[2][4]) {
    constexpr int W = Set::lanes;
    V<W> part[2][4]{};
    idx p = 0;
    for (; p + W <= depth; p += W)
      for (int r = 0; r < 4; ++r)
        for (int j = 0; j < 2; ++j)
          part[j][r] = madd(load<W>(rows[r] + p), load<W>(columns[j] + p), part[j][r]);
    for (int j = 0; j < 2; ++j)
      for (int r = 0; r < 4; ++r) {
        sum[j][r] = fold<W>(part[j][r]);
        for (idx q = p; q < depth; ++q) sum[j][r] = madd(rows[r][q], columns[j][q], sum[j][r]);
      }
  }
  // The products of two neighbours are added first. Whole blocks of such pairs follow one order, the pairs
  // left over another.
  template <class Whole, class Rest>
  static double pair_sum(idx depth, const double* x, const double* y) {
    double pairs[slice / 2];
    const double one = 1;
    const idx n = depth / 2, whole = round_down(n, Whole::block);
    for (idx q = 0; q < n; ++q) pairs[q] = x[2 * q] * y[2 * q] + x[2 * q + 1] * y[2 * q + 1];
    double sum = ordered_sum<Whole>(whole, Run<const double>{pairs}, CVec{&one, 0}, 0);
    sum = ordered_sum<Rest>(n - whole, Run<const double>{pairs + whole}, CVec{&one, 0}, sum);
    return depth % 2 ? madd(x[depth - 1], y[depth - 1], sum) : sum;
  }
};

// Order 4: ten sums stay in registers over the whole depth. The first term starts the first lane, and what
// does not fill a vector follows term by term. With masked vectors the last terms go to the lanes too, and
// the first one is added at the end.
template <bool Masked>
void update_order4(const Update& u) {
  constexpr int W = Set::lanes;
  const auto each = [](auto f) {
#pragma clang loop unroll(full)
    for (int j = 0; j < 4; ++j)
#pragma clang loop unroll(full)
      for (int i = 0; i <= j; ++i) f(i, j);
  };
  const auto first = [&](int i, int j) { return *u.rows(u.a, i + 1).p * *u.rows(u.a, j + 1).p; };
  V<W> part[4][4]{};
  if (!Masked) each([&](int i, int j) { part[j][i][0] = first(i, j); });
  double x[4][slice];
  idx depth = 0, done = 0;
  for (idx l = 1; l < u.k; l += slice) {
    depth = min(u.k - l, slice), done = Masked ? round_up(depth, W) : round_down(depth, W);
    copy_rows(u, 4, l, depth, x);
    for (idx p = 0; p < done; p += W)
      each(
          [&](int i, int j) { part[j][i] = madd<Masked>(load<W>(x[i] + p), load<W>(x[j] + p), part[j][i]); });
  }
  each([&](int i, int j) {
    double sum = fold<W>(part[j][i]);
    if (Masked) sum += first(i, j);
    for (idx q = done; q < depth; ++q) sum += x[i][q] * x[j][q];
    double& c = u.uplo == Upper ? u.c(i + 1, j + 1) : u.c(j + 1, i + 1);
    if (u.beta == 0) c = u.alpha * sum;
    else if (u.beta == 1) c = madd(u.alpha, sum, c);
    else c = madd(u.beta, c, u.alpha * sum);
  });
}

}  // namespace
