// y += A (alpha x), column after column.
#pragma once

#include "blas/kernel/common/level2/gemv_groups.hpp"

namespace {

// The same for N vectors of W rows and nothing else. They stay in registers: to memory and back takes longer
// than the K products do.
template <class Update, int K, int W, int N>
[[gnu::noinline]] idx add_to_few_rows(idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  V<W> sum[N];
  for (int r = 0; r < N; ++r) sum[r] = load<W>(y, 1 + r * W);
  for (; j + K <= n + 1; j += K) {
    V<W> column[N][K], t[K];
    for (int k = 0; k < K; ++k) {
      t[k] = splat<W>(alpha * x(j + k));
      for (int r = 0; r < N; ++r) column[r][k] = load<W>(&a(1 + r * W, j + k));
    }
    for (int r = 0; r < N; ++r) sum[r] = Update::add(sum[r], column[r], t);
  }
  for (int r = 0; r < N; ++r) store<W>(y, 1 + r * W, sum[r]);
  return j;
}

// The columns from j on, K at a time; returns the next one. Update tells how a row takes its K products.
// Where that differs for the rows behind the last multiple of Block, Rest tells it for them.
template <int K, class Update, int Block = 1, class Rest = Update>
INLINE idx add_groups(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  if (j + K > n + 1) return j;
  if constexpr (K == 8 && Block <= 4) {
    if (m == 4) return add_to_few_rows<Update, K, 4, 1>(j, n, alpha, a, x, y);
    if (m == 3) return add_to_few_rows<Rest, K, 1, 3>(j, n, alpha, a, x, y);
    if (m == 2) return add_to_few_rows<Rest, K, 1, 2>(j, n, alpha, a, x, y);
    if (m == 1) return add_to_few_rows<Rest, K, 1, 1>(j, n, alpha, a, x, y);
  }
  const idx whole = round_down(m, Block);
  idx next = next_column<K>(m, n, a.ld);
  // A few rows of many columns, as a thread has them of a wide matrix, may have no step of a whole line. So
  // all of a column is asked for, some hundred lines ahead.
  const idx later = next > 0 && m < 24 && a.ld > 2 * m ? round_up(96 / (m / 8 + 1), K) : 0;
  if (later > 0) next = 0;
  while (j + K <= n + 1) {
    idx last = n;  // of the columns up to the next hints
    if (later > 0) {
      last = j + K - 1;
      SINGLY for (idx k = j; k <= last; ++k) {
        const double* const wanted = &a(1, k + later);
        for (idx i = 0; i < m; i += 8) __builtin_prefetch(wanted + i);
        __builtin_prefetch(wanted + m - 1);
      }
    }
    for (; j + K <= last + 1; j += K) {
      Run<const double> column[K];
      double t[K];
      columns(a, j, column);
      for (int k = 0; k < K; ++k) t[k] = alpha * x(j + k);
      const bool alike = a.ld % min(Set::lanes, 4) == 0;  // else no row aligns all columns
      each_aligned<step_rows>(whole, alike ? column[0].p : y.p, [&]<int W>(Width<W>, idx i) INLINED {
        fetch_lines<W>(i, m, column, next);
        constexpr int w = min(W, Set::lanes);
        UNROLLED for (int r = 0; r < W; r += w) update_rows<Update, w>(i + r, column, t, y);
      });
      each_left<Block>(
          m, [&]<int W>(Width<W>, idx i) INLINED { update_rows<Rest, W>(i, column, t, y); }, whole + 1);
    }
  }
  return j;
}
// Every row takes the columns in their order, so the bits do not depend on the groups.
template <class Update = Chained<false>>
INLINE void add_in_turn(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  j = add_groups<8, Update>(m, j, n, alpha, a, x, y);
  j = add_groups<4, Update>(m, j, n, alpha, a, x, y);
  j = add_groups<2, Update>(m, j, n, alpha, a, x, y);
  add_groups<1, Update>(m, j, n, alpha, a, x, y);
}

INLINE void gemv_by_columns(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  in_strips<strip_rows>(m, y, y.inc == 1, [&](idx first, idx rows, Run<double> run) {
    add_in_turn(rows, 1, n, alpha, a.from(first, 1), x, run);
  });
}

}  // namespace
