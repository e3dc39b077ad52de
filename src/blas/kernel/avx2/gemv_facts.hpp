// How this set forms y += A (alpha x) and y += alpha A' x.
#pragma once

#include "blas/kernel/common/level2/gemv_columns.hpp"
#include "blas/kernel/common/reduction.hpp"

namespace {

// --- y += A (alpha x) ---

// Four chains for eight products. Single rows take the columns of each half in the opposite order.
template <int Flip>
struct FourChains {
  template <class T>
  INLINE static T add(T y, const T (&a)[8], const T (&t)[8]) {
    const auto onto = [&](T sum, int k) { return madd(t[k ^ Flip], a[k ^ Flip], sum); };
    const auto product = [&](int k) { return t[k ^ Flip] * a[k ^ Flip]; };
    return (onto(onto(y, 6), 4) + onto(product(7), 5)) + (onto(product(2), 0) + onto(product(3), 1));
  }
};
INLINE void add_by_fours(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  const idx chained = round_down(m, 16);
  add_groups<Chain, 4>(chained, j, n, alpha, a, x, y);
  j = add_groups<Paired, 4>(m - chained, j, n, alpha, a.from(chained + 1, 1), x, y.from(chained + 1));
  j = add_groups<Chain, 2>(m, j, n, alpha, a, x, y);
  add_groups<Chain, 1>(m, j, n, alpha, a, x, y);
}
void gemv_n(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (y.inc == 1) {
    const Run<double> run{y.p};
    const idx j =
        x.inc == 1 ? add_groups<Split<FourChains<0>, FourChains<3>>, 8>(m, 1, n, alpha, a, x, run) : 1;
    return add_by_fours(m, j, n, alpha, a, x, run);
  }
  constexpr idx piece_rows = 512;
  Piece<piece_rows> piece;
  for (idx i = 1; i <= m; i += piece_rows) {
    const idx rows = min(piece_rows, m - i + 1);
    add_by_fours(rows, 1, n, alpha, a.from(i, 1), x, piece.edit(y.from(i), rows));
    piece.write(y.from(i), rows);
  }
}

// --- y += alpha A' x ---

// Each of K columns adds its products to four lanes. Returns the first row left over.
template <bool Fused, int K, class X>
INLINE idx sum_lanes(idx i, idx m, const Run<const double> (&column)[K], X x, V<4> (&sum)[K], idx next = 0) {
  for (; i + 3 <= m; i += 4) {
    if (i % 8 < 4) fetch_ahead(i, m, column, next);
    for (int k = 0; k < K; ++k) sum[k] = madd<Fused>(load<4>(column[k], i), load<4>(x, i), sum[k]);
  }
  return i;
}
// Whole vectors only, all of them fused.
template <int K>
INLINE idx whole_columns(idx m, idx j, idx n, double alpha, CMat a, Run<const double> x, DVec y) {
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K];
    V<4> sum[K];
    columns(a, j, column);
    for (int k = 0; k < K; ++k) sum[k] = load<4>(column[k], 1) * load<4>(x, 1);
    sum_lanes<true>(5, m, column, x, sum, next_column<K>(m, n, a.ld));
    for (int k = 0; k < K; ++k)
      y(j + k) = madd((sum[k][0] + sum[k][1]) + (sum[k][2] + sum[k][3]), alpha, y(j + k));
  }
  return j;
}

// In all other cases a sum begins as the product of the first row.
template <class X>
INLINE double start(CMat a, idx j, X x) {
  return a(1, j) * x(1);
}
template <class X>
INLINE double rest(idx i, idx m, CMat a, idx j, X x, double sum) {
  for (; i <= m; ++i) sum += a(i, j) * x(i);
  return sum;
}
template <class X>
INLINE void four_columns(idx m, idx j, double alpha, CMat a, X x, DVec y, idx next) {
  Run<const double> column[4];
  V<4> sum[4]{};
  columns(a, j, column);
  for (int k = 0; k < 4; ++k) sum[k][0] = start(a, j + k, x);
  const idx i = sum_lanes<false>(2, m, column, x, sum, next);
  for (int k = 0; k < 4; ++k) y(j + k) = madd(rest(i, m, a, j + k, x, fold<4>(sum[k])), alpha, y(j + k));
}
template <class X>
INLINE void two_columns(idx m, idx j, double alpha, CMat a, X x, DVec y) {
  V<4> left{start(a, j, x)}, beside{}, right{start(a, j + 1, x)};
  Run<const double> column[2];
  columns(a, j, column);
  idx i = 2;
  for (; i + 15 <= m; i += 16) {
    const auto product = [&](int k, idx from) { return load<4>(x, i + from) * load<4>(column[k], i + from); };
    const auto onto = [&](V<4> sum, int k, idx from) {
      return madd(load<4>(x, i + from), load<4>(column[k], i + from), sum);
    };
    left = onto(product(0, 8), 0, 0) + left;
    beside = onto(product(0, 12), 0, 4) + beside;
    right = onto(onto(right, 1, 8), 1, 0) + onto(product(1, 12), 1, 4);
  }
  y(j) = madd(rest(i, m, a, j, x, fold<4>(left + beside)), alpha, y(j));
  y(j + 1) = madd(rest(i, m, a, j + 1, x, fold<4>(right)), alpha, y(j + 1));
}
// A contiguous x keeps the first and the last rows out of the lanes.
template <class X>
INLINE void one_column(idx m, idx j, double alpha, CMat a, X x, DVec y) {
  constexpr bool apart = __is_same(X, Run<const double>);
  const Products<X> t{X{&a(1, j)}, x};
  const double first = start(a, j, x);
  Sums<4, 8> blocks{m, 2};
  if (!apart) blocks.lane(0) = first;
  Sums<4> lanes = blocks.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined();
  if (!apart) lanes.sum[0] = V<4>{fold<4>(lanes.sum[0])};
  lanes.take(t, Into<0>{});
  const double sum = apart ? fold<4>(lanes.sum[0]) + lanes.rest(t, first) : lanes.total(t);
  y(j) = madd(sum, alpha, y(j));
}
template <class X>
INLINE void seeded_columns(idx m, idx n, double alpha, CMat a, X x, DVec y) {
  idx j = 1;
  for (; j + 3 <= n; j += 4) four_columns(m, j, alpha, a, x, y, next_column<4>(m, n, a.ld));
  for (; j + 1 <= n && y.inc == 1; j += 2) two_columns(m, j, alpha, a, x, y);
  for (; j <= n; ++j) one_column(m, j, alpha, a, x, y);
}
void gemv_t(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  const Run<const double> run{x.p};
  if (m % 4 == 0 && n >= 4 && x.inc == 1 && y.inc > 0) {
    const idx j = whole_columns<8>(m, 1, n, alpha, a, run, y);
    whole_columns<1>(m, whole_columns<4>(m, j, n, alpha, a, run, y), n, alpha, a, run, y);
  } else if (x.inc == 1) {
    seeded_columns(m, n, alpha, a, run, y);
  } else {
    seeded_columns(m, n, alpha, a, x, y);
  }
}

}  // namespace
