// y := alpha A x + beta y with a symmetric A of which one triangle is stored. A column of it counts twice:
// its elements times x(j) go to the other y, and their sum of products with the other x goes to y(j).
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// Column j with its `rows` beside the diagonal.
template <class O, class M, class X, class Y>
INLINE void symmetric_column(double alpha, M a, X x, Y y, idx j, Rows rows, Alignment at) {
  const double t[]{alpha * x(j)};
  double s[]{0};
  y(j) = madd(t[0], a(j, j), y(j));
  const idx count = rows.count(), lead = __is_same(Y, DVec) ? 0 : at.always().lead(&y(rows.from), count);
  sweep<Chain, O>(count, {down(a, rows.from, j)}, t, y.from(rows.from), x.from(rows.from), s, lead);
  y(j) = madd(alpha, s[0], y(j));
}

// Columns j to j + K - 1. `order` tells how the rows beside the group take them, `own` how those within
// it do.
template <class Update, class O, Uplo uplo, int K, class M, class X, class Y>
INLINE void symmetric_group(idx n, double alpha, M a, X x, Y y, idx j, const int (&order)[K],
                            const int (&own)[K], Alignment at) {
  constexpr bool upper = uplo == Upper;
  const Rows others = beside(uplo, n, {j, j + K - 1});
  double t[K], s[K]{};
  for (int k = 0; k < K; ++k) t[k] = alpha * x(j + k);
#pragma clang loop unroll(full)
  for (int r = 0; r < K; ++r) {
    constexpr bool sum_first = !upper && __is_same(Update, Split<Chain, SumFirst>);
    double now = sum_first ? 0 : y(j + r);
#pragma clang loop unroll(full)
    for (int k = 0; k < K; ++k) {
      const int c = own[k];
      if (upper ? c >= r : c <= r) now = madd(t[c], a(j + r, j + c), now);
      if (upper ? k < r : k > r) s[r] = madd<O::fused>(a(j + k, j + r), x(j + k), s[r]);
    }
    y(j + r) = sum_first ? y(j + r) + now : now;
  }
  Run<const double> column[K];
  double factor[K], sum[K];
  for (int k = 0; k < K; ++k)
    column[k] = down(a, others.from, j + order[k]), factor[k] = t[order[k]], sum[k] = s[order[k]];
  sweep<Update, O>(others.count(), column, factor, y.from(others.from), x.from(others.from), sum,
                   at.lead(&y(others.from), others.count()), next_group<K>(uplo, n, a, j, j + K));
  for (int k = 0; k < K; ++k) y(j + order[k]) = madd(alpha, sum[k], y(j + order[k]));
}

// Scales y and calls f(x, y) unless nothing is left to do.
template <class F>
INLINE void symmetric_frame(idx n, double alpha, CVec x, double beta, DVec y, F f) {
  if (n < 1) return;
  x = x.first(n), y = y.first(n);
  scale(n, beta, y);
  if (alpha == 0) return;
  if (x.inc == 1 && y.inc == 1) f(Run<const double>{x.p}, Run<double>{y.p});
  else f(x, y);
}

template <Uplo uplo, class X, class Y>
void symv(idx n, double alpha, CMat a, X x, Y y, Alignment at) {
  constexpr bool unit = !__is_same(X, CVec), upper = uplo == Upper;
  idx j = 1;
  for (; j + 3 <= n; j += 4) {
    if constexpr (!unit)
      symmetric_group<Level2Facts::FourRows, Level2Facts::Sequential, uplo>(n, alpha, a, x, y, j,
                                                                            {3, 2, 1, 0}, {0, 1, 2, 3}, at);
    else if constexpr (upper)
      symmetric_group<Level2Facts::FourRows, Level2Facts::Group, uplo>(n, alpha, a, x, y, j, {2, 3, 0, 1},
                                                                       {2, 3, 1, 0}, at);
    else
      symmetric_group<Level2Facts::FourRows, Level2Facts::Group, uplo>(n, alpha, a, x, y, j, {0, 1, 2, 3},
                                                                       {0, 1, 2, 3}, at);
  }
  using Column = std::conditional_t<unit, Level2Facts::Half, Level2Facts::Alternating>;
  for (; j <= n; ++j) symmetric_column<Column>(alpha, a, x, y, j, beside(uplo, n, {j, j}), at);
}
void xdsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  symmetric_frame(n, alpha, x, beta, y, [&](auto x, auto y) {
    const Alignment at = in_force(Level2Facts::symv);
    uplo == Upper ? symv<Upper>(n, alpha, a, x, y, at) : symv<Lower>(n, alpha, a, x, y, at);
  });
}

template <Uplo uplo, class X, class Y>
void spmv(idx n, double alpha, Packed<const double> a, X x, Y y, Alignment at) {
  constexpr bool unit = !__is_same(X, CVec), upper = uplo == Upper;
  idx j = 1;
  for (; unit && j < n; j += 2)
    if constexpr (upper)
      symmetric_group<Level2Facts::PackedRows, Level2Facts::Group, uplo>(n, alpha, a, x, y, j, {0, 1}, {0, 1},
                                                                         at);
    else
      symmetric_group<Level2Facts::PackedRows, Level2Facts::Group, uplo>(n, alpha, a, x, y, j, {1, 0}, {1, 0},
                                                                         at);
  using Column = std::conditional_t<unit, Level2Facts::Half, Level2Facts::Alternating>;
  for (; j <= n; ++j) symmetric_column<Column>(alpha, a, x, y, j, beside(uplo, n, {j, j}), at);
}
void dspmv(Uplo uplo, idx n, double alpha, const double* ap, CVec x, double beta, DVec y) {
  symmetric_frame(n, alpha, x, beta, y, [&](auto x, auto y) {
    const Alignment at = in_force(Level2Facts::spmv);
    const Packed<const double> a{ap, n, uplo};
    uplo == Upper ? spmv<Upper>(n, alpha, a, x, y, at) : spmv<Lower>(n, alpha, a, x, y, at);
  });
}

// Columns j and j + 1 of a band. One of them has a row of its own beyond the rows that they share, unless
// the first row of the matrix clips both. The element between the two goes into the sums; in a clipped pair
// the second y takes it directly.
template <class X, class Y>
INLINE void symmetric_band_pair(bool upper, double alpha, CMat a, X x, Y y, idx j, idx k, Alignment at) {
  const idx i = j + 1, longer = upper ? j : i, last = upper ? j - k : i + k;
  const bool clipped = last < 1;
  const double t[]{alpha * x(j), alpha * x(i)};
  double s[2]{};
  y(j) = madd(t[0], a(j, j), y(j));
  if (k > 0) {
    const double between = upper ? a(j, i) : a(i, j);
    s[0] = between * x(i);
    if (clipped) y(i) = madd(t[0], between, y(i));
    else s[1] = between * x(j);
  }
  y(i) = madd(t[1], a(i, i), y(i));
  if (k > 0 && !clipped) {
    y(last) = madd(t[longer - j], a(last, longer), y(last));
    s[longer - j] = madd(a(last, longer), x(last), s[longer - j]);
  }
  const Rows both = upper ? Rows{max(1, i - k), j - 1} : Rows{i + 1, j + k};
  sweep<Chain, Level2Facts::Group>(both.count(), {down(a, both.from, j), down(a, both.from, i)}, t,
                                   y.from(both.from), x.from(both.from), s,
                                   at.lead(&y(both.from), both.count()));
  y(j) = madd(alpha, s[0], y(j));
  y(i) = madd(alpha, s[1], y(i));
}
void dsbmv(Uplo uplo, idx n, idx k, double alpha, CMat a, CVec x, double beta, DVec y) {
  const bool upper = uplo == Upper;
  a = band(a, upper ? k : 0);
  symmetric_frame(n, alpha, x, beta, y, [&]<class X>(X x, auto y) {
    constexpr bool unit = !__is_same(X, CVec);
    const Alignment at = in_force(Level2Facts::sbmv);
    // Pairs do not reach over the column where the clipped ones end or begin; a lower band has none there.
    const idx cut = upper ? min(n, k) : max(0, n - k);
    for (idx j = 1; j <= n; ++j) {
      if (unit && j != cut && j < n && (upper || j < cut)) {
        symmetric_band_pair(upper, alpha, a, x, y, j++, k, at);
      } else {
        const Rows rows = upper ? Rows{max(1, j - k), j - 1} : Rows{j + 1, min(n, j + k)};
        symmetric_column<std::conditional_t<unit, Level2Facts::Half, Level2Facts::Alternating>>(
            alpha, a, x, y, j, rows, at);
      }
    }
  });
}

}  // namespace
