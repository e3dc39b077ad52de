// The general matrix-vector product.
#pragma once

#include "gemv_facts.hpp"

namespace {

// y := beta y. A zero beta does not look at y.
INLINE void scale(idx n, double beta, DVec y) {
  if (beta == 1) return;
  if (beta == 0)
    for (idx i = 1; i <= n; ++i) y(i) = 0;
  else
    for (idx i = 1; i <= n; ++i) y(i) = beta * y(i);
}

void xdgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m < 1 || n < 1) return;
  const idx terms = trans == NoTrans ? n : m, results = trans == NoTrans ? m : n;
  scale(results, beta, y.first(results));
  if (alpha == 0) return;
  if (trans == NoTrans) gemv_n(m, n, alpha, a, x.first(terms), y.first(results));
  else gemv_t(m, n, alpha, a, x.first(terms), y.first(results));
}

}  // namespace
