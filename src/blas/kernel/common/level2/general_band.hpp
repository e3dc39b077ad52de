// y := alpha op(A) x + beta y with a general band matrix.
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// The sums of two products each, as a list of their own.
template <class X>
struct PairsOfRows {
  Run<const double> a;
  X x;
  INLINE double operator()(idx i) const { return a(2 * i - 1) * x(2 * i - 1) + a(2 * i) * x(2 * i); }
};
template <int W, class X>
INLINE V<W> load(PairsOfRows<X> v, idx i) {
  V<W> lanes;
  for (int l = 0; l < W; ++l) lanes[l] = v(i + l);
  return lanes;
}
struct GeneralBand {
  idx m, n, kl, ku;
  CMat a;
  INLINE Rows rows(idx j) const { return {max(1, j - ku), min(m, j + kl)}; }
};

// Two neighbours share all rows but the first of the left column and the last of the right one.
template <class X, class Y>
void multiply_band(GeneralBand b, double alpha, X x, Y y) {
  const CMat a = b.a;
  idx j = 1;
  for (; j < b.n; j += 2) {
    const Rows left = b.rows(j), right = b.rows(j + 1), both{right.from, left.to};
    const double t[]{alpha * x(j), alpha * x(j + 1)};
    if (left.from < right.from && left.count() > 0) y(left.from) = madd(t[0], a(left.from, j), y(left.from));
    add_columns<Chain>(both.count(), {down(a, both.from, j), down(a, both.from, j + 1)}, t,
                       y.from(both.from));
    if (left.to < right.to) y(right.to) = madd(t[1], a(right.to, j + 1), y(right.to));
  }
  if (j == b.n) {
    const Rows rows = b.rows(j);
    add_columns<Chain>(rows.count(), {down(a, rows.from, j)}, {alpha * x(j)}, y.from(rows.from));
  }
}

// Columns that the first row clips, whole ones, and those that the last row clips follow each other. Each
// range begins its own pairs.
template <class X, class Y>
void multiply_transposed_band(GeneralBand b, double alpha, X x, Y y, Alignment at) {
  constexpr bool strided = !__is_same(X, Run<const double>);
  const CMat a = b.a;
  const auto single = [&](idx j, bool whole) {
    const Rows rows = b.rows(j);
    const auto column = down(a, rows.from, j);
    const auto own = x.from(rows.from);
    double sum = 0;
    if (strided && whole) {
      const idx pairs = rows.count() / 2;
      const double one = 1;
      sum = ordered_sum<Level2Facts::Half>(pairs, PairsOfRows<X>{column, own}, CVec{&one, 0}, 0);
      if (rows.count() % 2 == 1) sum = madd(a(rows.to, j), x(rows.to), sum);
    } else {
      sum = Level2Facts::single(rows.count(), column, own, 0, at, strided ? column.p : &own(1));
    }
    y(j) = madd(sum, alpha, y(j));
  };
  const idx clipped = min(b.n, b.ku), ends[]{clipped, max(clipped, min(b.m, b.n) - b.kl), b.n};
  idx j = 1;
  for (const idx& end : ends) {
    for (; !strided && j < end; j += 2) {
      const Rows left = b.rows(j), right = b.rows(j + 1), both{right.from, left.to};
      double s[2]{};
      if (left.from < right.from && left.count() > 0) s[0] = a(left.from, j) * x(left.from);
      const Run<const double> columns[]{down(a, both.from, j), down(a, both.from, j + 1)};
      sum_columns<TwoColumns>(both.count(), columns, x.from(both.from), s,
                              at.lead(columns[1].p, both.count()));
      if (left.to < right.to) s[1] = madd(a(right.to, j + 1), x(right.to), s[1]);
      y(j) = madd(s[0], alpha, y(j));
      y(j + 1) = madd(s[1], alpha, y(j + 1));
    }
    for (; j <= end; ++j) single(j, &end == ends + 1);
  }
}

void dgbmv(Op trans, idx m, idx n, idx kl, idx ku, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m < 1 || n < 1) return;
  const idx results = trans == NoTrans ? m : n;
  x = x.first(trans == NoTrans ? n : m), y = y.first(results);
  scale(results, beta, y);
  if (alpha == 0) return;
  const GeneralBand b{m, n, kl, ku, band(a, ku)};
  const auto run = [&](auto x, auto y) {
    if (trans == NoTrans) multiply_band(b, alpha, x, y);
    else multiply_transposed_band(b, alpha, x, y, in_force(Level2Facts::gbmv));
  };
  if (x.inc == 1 && y.inc == 1) run(Run<const double>{x.p}, Run<double>{y.p});
  else run(x, y);
}

}  // namespace
