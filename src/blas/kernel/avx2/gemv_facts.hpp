// Promised: how this set forms y += A (alpha x) and y += alpha A' x.
#pragma once

#include "blas/kernel/common/level2/gemv_columns.hpp"
#include "blas/kernel/common/reduction.hpp"

namespace {

// --- y += A (alpha x) ---

// Four chains for eight products. The last m mod 4 rows take the columns of each half in the opposite order.
template <int Flip>
struct FourChains {
  template <class T>
  INLINE static T add(T y, const T (&a)[8], const T (&t)[8]) {
    const auto onto = [&](T sum, int k) { return madd(t[k ^ Flip], a[k ^ Flip], sum); };
    const auto product = [&](int k) { return t[k ^ Flip] * a[k ^ Flip]; };
    return (onto(onto(y, 6), 4) + onto(product(7), 5)) + (onto(product(2), 0) + onto(product(3), 1));
  }
};
INLINE void gemv_n(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  in_strips<512>(m, y, y.inc == 1, [&](idx first, idx rows, Run<double> run) {
    const CMat part = a.from(first, 1);
    idx j = 1;
    if (x.inc == 1 && y.inc == 1)
      j = add_groups<8, FourChains<0>, 4, FourChains<3>>(rows, j, n, alpha, part, x, run);
    j = add_groups<4, Chain, 16, Paired>(rows, j, n, alpha, part, x, run);
    j = add_groups<2, Chain>(rows, j, n, alpha, part, x, run);
    add_groups<1, Chain>(rows, j, n, alpha, part, x, run);
  });
}

// --- y += alpha A' x ---

// Each of K columns adds its products from row i on to four lanes. Returns the first row left over.
template <bool Fused, int K, class X>
INLINE idx sum_lanes(idx i, idx m, const Contiguous (&column)[K], X x, V<4> (&sum)[K], idx next) {
  const auto add = [&]<int Rows>(Width<Rows>) INLINED {
    fetch_lines<Rows>(i, m, column, next);
    UNROLLED for (int r = 0; r < Rows; r += 4, i += 4) {
      for (int k = 0; k < K; ++k) sum[k] = madd<Fused>(load<4>(column[k], i), load<4>(x, i), sum[k]);
    }
  };
  // Two rows at either end align the vectors between them. The lanes turn with them, and so keep their rows.
  const auto add_two = [&]() INLINED {
    for (int k = 0; k < K; ++k) {
      const V<2> low = madd<Fused>(load<2>(column[k], i), load<2>(x, i), V<2>{sum[k][0], sum[k][1]});
      sum[k] = V<4>{sum[k][2], sum[k][3], low[0], low[1]};
    }
    i += 2;
  };
  const bool turned = lead_for_speed(m, &column[0](i)) == 2 && same_phase(column[0].p, column[K > 1].p, 32);
  const idx end = turned ? m - 1 : m + 1;
  if (turned) add_two();
  while (i + step_rows <= end) add(Width<step_rows>{});
  while (i + 4 <= end) add(Width<4>{});
  if (turned) add_two();
  return i;
}

// A multiple of four rows: every product but the first of a lane is fused. The columns from j on, K at a
// time; returns the next one.
template <int K>
INLINE idx fused_columns(idx m, idx j, idx n, double alpha, CMat a, Contiguous x, DVec y) {
  for (; j + K <= n + 1; j += K) {
    Contiguous column[K];
    V<4> sum[K];
    columns(a, j, column);
    for (int k = 0; k < K; ++k) sum[k] = load<4>(column[k], 1) * load<4>(x, 1);
    sum_lanes<true>(5, m, column, x, sum, next_column<K>(m, n, a.ld));
    for (int k = 0; k < K; ++k)
      y(j + k) = madd((sum[k][0] + sum[k][1]) + (sum[k][2] + sum[k][3]), alpha, y(j + k));
  }
  return j;
}
INLINE void gemv_fused(idx m, idx n, double alpha, CMat a, Contiguous x, DVec y) {
  idx j = fused_columns<8>(m, 1, n, alpha, a, x, y);
  j = fused_columns<4>(m, j, n, alpha, a, x, y);
  fused_columns<1>(m, j, n, alpha, a, x, y);
}

// In all other cases a sum begins as the product of the first row, and the rows left over end it one by one.
template <int K, class X>
INLINE idx grouped_columns(idx m, idx j, idx n, double alpha, CMat a, X x, DVec y) {
  for (; j + K <= n + 1; j += K) {
    Contiguous column[K];
    V<4> lanes[K];
    double sum[K];
    columns(a, j, column);
    for (int k = 0; k < K; ++k) lanes[k] = V<4>{column[k](1) * x(1)};
    idx i = sum_lanes<false>(2, m, column, x, lanes, next_column<K>(m, n, a.ld));
    for (int k = 0; k < K; ++k) sum[k] = fold<4>(lanes[k]);
    for (; i <= m; ++i)
      for (int k = 0; k < K; ++k) sum[k] += column[k](i) * x(i);
    for (int k = 0; k < K; ++k) y(j + k) = madd(sum[k], alpha, y(j + k));
  }
  return j;
}
// Blocks of 16 rows; the first column has two vectors of sums, the second one.
template <class X>
INLINE void two_columns(idx m, idx j, double alpha, CMat a, X x, DVec y) {
  Contiguous column[2];
  columns(a, j, column);
  V<4> left{column[0](1) * x(1)}, beside{}, right{column[1](1) * x(1)};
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
  double sum[]{fold<4>(left + beside), fold<4>(right)};
  for (int k = 0; k < 2; ++k) {
    for (idx r = i; r <= m; ++r) sum[k] += column[k](r) * x(r);
    y(j + k) = madd(sum[k], alpha, y(j + k));
  }
}
// Blocks of 32 rows, then fours. A contiguous x keeps the first and the last rows out of the lanes.
template <class X>
INLINE double column_sum(idx m, X column, X x) {
  constexpr Into<0, 1, 2, 3, 4, 5, 6, 7> in_turn;
  const Products<X> t{column, x};
  const double first = column(1) * x(1);
  Sums<4, 8> blocks{m, 2};
  if constexpr (__is_same(X, Contiguous)) {
    Sums<4> lanes = blocks.take(t, in_turn).joined().take(t, Into<0>{});
    return fold<4>(lanes.sum[0]) + lanes.rest(t, first);
  } else {
    if (m < 5) return blocks.rest(t, first);
    blocks.lane(0) = first;
    Sums<4> lanes = blocks.take(t, in_turn).joined();
    lanes.sum[0] = V<4>{fold<4>(lanes.sum[0])};
    return lanes.take(t, Into<0>{}).total(t);
  }
}
// The same for two or three rows, which fill no lanes. So four columns do, in a third of the time.
template <int M>
INLINE idx columns_of_few(idx n, double alpha, CMat a, Contiguous x, double* y) {
  const V<4> first = splat<4>(x(1)), second = splat<4>(x(2)), third = splat<4>(M == 3 ? x(3) : 0);
  idx j = 1;
  for (; j + 3 <= n; j += 4) {
    const V<2> column[]{load<2>(&a(1, j)), load<2>(&a(1, j + 1)), load<2>(&a(1, j + 2)),
                        load<2>(&a(1, j + 3))};
    const V<4> even = __builtin_shufflevector(column[0], column[2], 0, 1, 2, 3),
               odd = __builtin_shufflevector(column[1], column[3], 0, 1, 2, 3);
    V<4> sum = (first * __builtin_shufflevector(even, odd, 0, 4, 2, 6) + 0.0) +
               second * __builtin_shufflevector(even, odd, 1, 5, 3, 7);
    if constexpr (M == 3) sum += third * V<4>{a(3, j), a(3, j + 1), a(3, j + 2), a(3, j + 3)};
    store<4>(y + j - 1, madd(sum, splat<4>(alpha), load<4>(y + j - 1)));
  }
  return j;
}
template <class X>
INLINE void seeded_columns(idx m, idx n, double alpha, CMat a, X x, DVec y) {
  idx j = 1;
  if constexpr (__is_same(X, Contiguous)) {
    if (m == 2 && y.inc == 1) j = columns_of_few<2>(n, alpha, a, x, y.p);
    if (m == 3 && y.inc == 1) j = columns_of_few<3>(n, alpha, a, x, y.p);
  }
  j = grouped_columns<8>(m, j, n, alpha, a, x, y);
  j = grouped_columns<4>(m, j, n, alpha, a, x, y);
  for (; j + 1 <= n && y.inc == 1; j += 2) two_columns(m, j, alpha, a, x, y);
  for (; j <= n; ++j) y(j) = madd(column_sum(m, X{&a(1, j)}, x), alpha, y(j));
}

INLINE void gemv_t(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (m == 1)  // no lanes, whose +0 would show in a product of -0
    for (idx j = 1; j <= n; ++j) y(j) = madd(a(1, j) * x(1), alpha, y(j));
  else if (x.inc != 1) seeded_columns(m, n, alpha, a, x, y);
  else if (m % 4 == 0 && n >= 4 && y.inc > 0) gemv_fused(m, n, alpha, a, {x.p}, y);
  else seeded_columns(m, n, alpha, a, Contiguous{x.p}, y);
}

}  // namespace
