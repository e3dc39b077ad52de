// y += alpha A' x with one sum a column, which starts as the product of the first row.
#pragma once

#include "blas/kernel/common/level2/gemv_columns.hpp"

namespace {

template <int K, class O, class X>
INLINE void seeded_sums(idx m, idx j, double alpha, CMat a, X x, DVec y, idx lead, idx next) {
  Contiguous column[K];
  double s[K];
  columns(a.from(2, 1), j, column);
  for (int k = 0; k < K; ++k) s[k] = a(1, j + k) * x(1);
  sum_columns<O>(m - 1, column, x.from(2), s, lead, next);
  for (int k = 0; k < K; ++k) y(j + k) = s[k] * alpha + y(j + k);
}
// Columns go by fours, which all begin their vectors where the last one says. The others follow x where it is
// contiguous, there also two at once, else their own column.
template <class X>
INLINE void seeded_columns(idx m, idx n, double alpha, CMat a, X x, DVec y, Alignment at) {
  constexpr bool contiguous = __is_same(X, Contiguous);
  const auto lead = [&](const double* p) { return at.lead(p, m - 1); };
  const idx next = next_column<8>(m, n, a.ld);
  idx j = 1;
  for (; j + 7 <= n; j += 8) seeded_sums<8, GroupSum>(m, j, alpha, a, x, y, lead(&a(2, j + 3)), next);
  for (; j + 3 <= n; j += 4) seeded_sums<4, GroupSum>(m, j, alpha, a, x, y, lead(&a(2, j + 3)), next);
  if constexpr (contiguous)
    for (; j + 1 <= n; j += 2) seeded_sums<2, PairSums>(m, j, alpha, a, x, y, lead(&x(2)), 0);
  for (; j <= n; ++j) seeded_sums<1, SingleSum>(m, j, alpha, a, x, y, lead(contiguous ? &x(2) : &a(2, j)), 0);
}
template <int Boundary>
INLINE void gemv_seeded(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  if (x.inc == 1 && y.inc == 1) seeded_columns(m, n, alpha, a, Contiguous{x.p}, y, {Boundary});
  else seeded_columns(m, n, alpha, a, x, y, {Boundary});
}

}  // namespace
