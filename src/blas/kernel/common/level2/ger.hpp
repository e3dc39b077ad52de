// The general rank-1 update.
#pragma once

#include "blas/kernel/common/level1/axpy.hpp"
#include "blas/kernel/common/level2/gemv_columns.hpp"

namespace {

template <bool Fused>
INLINE void add_to_four(idx m, const double (&t)[4], CVec x, DMat a, idx next) {
  const Run<double> column[]{{a.p}, {a.p + a.ld}, {a.p + 2 * a.ld}, {a.p + 3 * a.ld}};
  each<8>(m, [&]<int W>(Width<W>, idx i) {
    if (W == 8) fetch_ahead(i, m, column, next);
    const V<W> xi = load<W>(&x(i));
    for (int k = 0; k < 4; ++k)
      store<W>(column[k], i, madd<Fused>(splat<W>(t[k]), xi, load<W>(column[k], i)));
  });
}

// Every column gains its multiple of x as AXPY forms it; one with a zero in y is left alone, whatever x
// holds.
void dger(idx m, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (m < 1 || n < 1 || alpha == 0) return;
  y = y.first(n);
  const auto fuses = [&](idx j) { return Level1Facts::fuses_axpy(m, x, a.down(1, j)); };
  for (idx j = 1; j <= n;) {
    if (x.inc == 1 && j + 3 <= n) {
      const double t[]{alpha * y(j), alpha * y(j + 1), alpha * y(j + 2), alpha * y(j + 3)};
      const bool fused = fuses(j);
      bool alike = true;
      for (int k = 0; k < 4; ++k) alike = alike && t[k] != 0 && fuses(j + k) == fused;
      if (alike) {
        const idx next = next_column<4>(m, n, a.ld);
        if (fused) add_to_four<true>(m, t, x, a.from(1, j), next);
        else add_to_four<false>(m, t, x, a.from(1, j), next);
        j += 4;
        continue;
      }
    }
    if (y(j) != 0) xdaxpy(m, alpha * y(j), x, a.down(1, j));
    ++j;
  }
}

}  // namespace
