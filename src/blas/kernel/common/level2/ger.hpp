// The general rank-1 update: every column gains its multiple of x, rounded as AXPY would.
#pragma once

#include "blas/kernel/common/level2/gemv_groups.hpp"
#include "level1_facts.hpp"

namespace {

// K columns from j on share the loads of x, unless one of them is to be left alone: that with a zero in y,
// whatever x holds. Tells whether they were updated.
template <int K, class Fuses>
INLINE bool add_multiples(idx m, idx j, double alpha, Contiguous x, CVec y, DMat a, Fuses fuses, idx next) {
  Run<double> column[K];
  double t[K];
  bool fused[K];
  for (int k = 0; k < K; ++k) {
    t[k] = alpha * y(j + k), fused[k] = fuses(a.down(1, j + k));
    if (y(j + k) == 0 || (t[k] == 0 && Level1Facts::skips_zero_axpy)) return false;
  }
  columns(a, j, column);
  each_aligned<8>(m, column[0].p, [&]<int W>(Width<W>, idx i) INLINED {
    fetch_lines<W>(i, m, column, next);
    const V<W> xi = load<W>(x, i);
    for (int k = 0; k < K; ++k) {
      const V<W> old = load<W>(column[k], i), factor = splat<W>(t[k]);
      store<W>(column[k], i, fused[k] ? madd(factor, xi, old) : madd<false>(factor, xi, old));
    }
  });
  return true;
}

void xdger(idx m, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (m < 1 || n < 1 || alpha == 0) return;
  const auto fuses = Level1Facts::fuses_axpy(m, x);
  const CVec factors = y.first(n);
  in_strips<strip_rows>(m, x.first(m), x.inc == 1, [&](idx first, idx rows, Contiguous run) {
    const DMat part = a.from(first, 1);
    const idx next = next_column<4>(rows, n, a.ld);
    for (idx j = 1; j <= n;) {
      if (j + 3 <= n && add_multiples<4>(rows, j, alpha, run, factors, part, fuses, next)) j += 4;
      else add_multiples<1>(rows, j++, alpha, run, factors, part, fuses, 0);
    }
  });
}

}  // namespace
