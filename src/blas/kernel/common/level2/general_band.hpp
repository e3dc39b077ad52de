// y := alpha op(A) x + beta y with a general band matrix.
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"

namespace {

// Two neighbouring columns share all rows but the first of the left one and the last of the right one.
struct GeneralBand {
  idx m, n, kl, ku;
  CMat a;
  INLINE Rows rows(idx j) const { return {max(1, j - ku), min(m, j + kl)}; }
};

// Every row takes the columns in their order, so the pairs do not show in the result.
template <class X, class Y>
void add_band(GeneralBand b, double alpha, X x, Y y) {
  const CMat a = b.a;
  const idx n = min(b.n, b.m + b.ku);  // the others are empty
  idx j = 1;
  for (; j < n; j += 2) {
    const Rows left = b.rows(j), right = b.rows(j + 1);
    const double t[]{alpha * x(j), alpha * x(j + 1)};
    if (left.from < right.from) y(left.from) = madd(t[0], a(left.from, j), y(left.from));
    add_band_columns({right.from, left.to}, a, {j, j + 1}, t, y);
    if (left.to < right.to) y(right.to) = madd(t[1], a(right.to, j + 1), y(right.to));
  }
  if (j == n) add_band_columns(b.rows(j), a, {j}, {alpha * x(j)}, y);
}

// The sums of two products each, as a vector of their own.
struct PairsOfRows {
  Contiguous a;
  CVec x;
  INLINE double operator()(idx i) const { return a(2 * i - 1) * x(2 * i - 1) + a(2 * i) * x(2 * i); }
};
template <int W>
INLINE V<W> load(PairsOfRows pairs, idx i) {
  V<W> lanes;
  for (int l = 0; l < W; ++l) lanes[l] = pairs(i + l);
  return lanes;
}

// The sum of column j alone. `whole`: neither the first row nor the last clips it.
template <class Sums, class X>
INLINE double band_column_sum(Sums sums, GeneralBand b, X x, idx j, bool whole) {
  const Rows rows = b.rows(j);
  const auto column = down(b.a, rows.from, j);
  if constexpr (strided<X> && Level2Facts::strided_gbmv_pairs_rows) {
    if (whole) {
      const double one = 1;
      const double sum =
          ordered_sum<HalfSum>(rows.count() / 2, CVec{&one, 0}, PairsOfRows{column, x.from(rows.from)}, 0);
      return rows.count() % 2 == 0 ? sum : madd(b.a(rows.to, j), x(rows.to), sum);
    }
  }
  return sums.single(rows.count(), column, x.from(rows.from), 0, strided<X> ? column.p : &x(rows.from));
}

// Columns that the first row clips, whole ones, and those that the last row clips follow each other. With
// contiguous vectors each of these ranges begins its own pairs.
template <class Sums, class X, class Y>
void add_transposed_band(Sums sums, GeneralBand b, double alpha, X x, Y y) {
  const CMat a = b.a;
  const idx clipped = min(b.n, b.ku), ends[]{clipped, max(clipped, min(b.m, b.n) - b.kl), b.n};
  idx j = 1;
  SINGLY for (int range = 0; range < 3; ++range) {
    for (; !strided<X> && j < ends[range]; j += 2) {
      const Rows left = b.rows(j), right = b.rows(j + 1), both{right.from, left.to};
      const Contiguous columns[]{down(a, both.from, j), down(a, both.from, j + 1)};
      double s[2]{};
      if (left.from < right.from && left.count() > 0) s[0] = a(left.from, j) * x(left.from);
      sum_columns<BothSums<Sums>>(both.count(), columns, x.from(both.from), s, sums.lead(columns[1].p));
      if (left.to < right.to) s[1] = madd(a(right.to, j + 1), x(right.to), s[1]);
      y(j) = madd(s[0], alpha, y(j));
      y(j + 1) = madd(s[1], alpha, y(j + 1));
    }
    for (; j <= ends[range]; ++j) y(j) = madd(band_column_sum(sums, b, x, j, range == 1), alpha, y(j));
  }
}

void dgbmv(Op trans, idx m, idx n, idx kl, idx ku, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m < 1 || n < 1) return;
  const idx results = trans == NoTrans ? m : n;
  x = x.first(trans == NoTrans ? n : m), y = y.first(results);
  scale(results, beta, y);
  if (alpha == 0) return;
  const GeneralBand b{m, n, kl, ku, band(a, ku)};
  with_walks(x, y, [&](auto x, auto y) {
    if (trans == NoTrans) add_band(b, alpha, x, y);
    else add_transposed_band(in_force(Level2Facts::gbmv), b, alpha, x, y);
  });
}

}  // namespace
