// y += alpha A' x with two sums a column: every other row goes to the second.
#pragma once

#include "blas/kernel/common/level2/gemv_columns.hpp"

namespace {

// The sums of K columns. Two neighbours share a vector, each with the sum that takes the next row in front.
// Which of the two that is in the end does not matter: they are treated alike.
template <int K>
struct RunningPairs {
  Contiguous column[K];
  V<4> sum[K / 2]{};

  // In a column that begins between two 16-byte boundaries the first two rows go to the same sum.
  INLINE void add_first_row(Contiguous x) {
    for (int k = 0; k < K; ++k) {
      const double first = 0 + column[k](1) * x(1);  // a sum starts at +0
      const bool between = !same_phase(column[k % 2].p, nullptr, 16);
      sum[k / 2][k % 2 * 2] = between ? first : 0, sum[k / 2][k % 2 * 2 + 1] = between ? 0 : first;
    }
  }
  template <int Rows>
  INLINE void add_rows(Contiguous x, idx i) {
    constexpr int W = min(Rows, 4);
    UNROLLED for (int r = 0; r < Rows; r += W, i += W) UNROLLED for (int k = 0; k < K; k += 2) {
      const V<W> left = load<W>(column[k], i) * load<W>(x, i);
      const V<W> right = load<W>(column[k + 1], i) * load<W>(x, i);
      V<4>& s = sum[k / 2];
      if constexpr (W == 1) {  // the sums in front step back
        s += V<4>{left, 0, right, 0};
        s = V<4>{s[1], s[0], s[3], s[2]};
      } else {
        for (int l = 0; l < W; l += 2) s += V<4>{left[l], left[l + 1], right[l], right[l + 1]};
      }
    }
  }
};

// The columns from j on, K at a time; returns the next one. Where `aligned`, the pairs of rows begin at a
// column's first 16-byte boundary.
template <int K>
INLINE idx pair_groups(idx m, idx j, idx n, double alpha, CMat a, Contiguous x, DVec y, bool aligned) {
  constexpr int W = min(Set::lanes, 4);
  const idx next = next_column<K>(m, n, a.ld);
  const bool some_between = aligned && (a.ld % 2 == 1 || !same_phase(a.p, nullptr, 16));
  for (; j + K <= n + 1; j += K) {
    RunningPairs<K> s;
    columns(a, j, s.column);
    const auto add = [&]<int Rows>(Width<Rows>, idx i) INLINED {
      fetch_lines<Rows>(i, m, s.column, next);
      s.template add_rows<Rows>(x, i);
    };
    idx i = 1;
    if (some_between) {
      s.add_first_row(x);
      ++i;
    }
    const idx lead = a.ld % W == 0 ? lead_for_speed<W>(m, &s.column[0](i)) : 0;
    if (lead > 0) each_left<W>(i - 1 + lead, add, i);
    each<step_rows>(m, add, i + lead);
    for (int k = 0; k < K; ++k) {
      const V<4> scaled = alpha * s.sum[k / 2];
      y(j + k) = (scaled[k % 2 * 2] + scaled[k % 2 * 2 + 1]) + y(j + k);
    }
  }
  return j;
}
INLINE void sum_pairs(idx m, idx n, double alpha, CMat a, Contiguous x, DVec y, bool aligned) {
  idx j = pair_groups<8>(m, 1, n, alpha, a, x, y, aligned);
  j = pair_groups<4>(m, j, n, alpha, a, x, y, aligned);
  j = pair_groups<2>(m, j, n, alpha, a, x, y, aligned);
  if (j > n) return;
  double last[]{y(j), 0};  // the last column stands for both of a pair
  pair_groups<2>(m, 1, 2, alpha, {&a(1, j), 0}, x, {last}, aligned);
  y(j) = last[0];
}
// If either vector is strided, the rows go in strips, each with sums of its own.
template <bool Aligned>
INLINE void gemv_by_pairs(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  const bool aligned = Aligned && !reproducible();
  in_strips<strip_rows>(m, x, x.inc == 1 && y.inc == 1, [&](idx first, idx rows, Contiguous run) {
    sum_pairs(rows, n, alpha, a.from(first, 1), run, y, aligned);
  });
}

// The sets that align their pairs have plain loops for operands that cannot be aligned.
INLINE bool off_grid(CMat a, CVec x, CVec y) {
  return !(on_grid(a.p) && on_grid(x.p) && on_grid(y.p)) && !reproducible();
}
// That of tolv and brak: eight sums a column.
INLINE double octet_sum(idx m, CVec column, CVec x) {
  return ordered_sum<Order<2, 4, 8>>(m, column, x, 0, sse_lead(column.p));
}
template <auto off_grid_sum>
INLINE void gemv_by_aligned_pairs(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (!off_grid(a, x, y)) return gemv_by_pairs<true>(m, n, alpha, a, x, y);
  for (idx j = 1; j <= n; ++j) y(j) = madd(off_grid_sum(m, a.down(1, j), x), alpha, y(j));
}

}  // namespace
