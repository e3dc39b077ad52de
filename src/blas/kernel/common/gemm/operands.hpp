// The operands of a product as lines along the depth, and what every route does to C first.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace {

using blas::GemmCall;

INLINE Lines rows_of_a(const GemmCall& g) { return {g.a.p, g.a.ld, g.ta == NoTrans}; }
INLINE Lines columns_of_b(const GemmCall& g) { return {g.b.p, g.b.ld, g.tb != NoTrans}; }

// alpha op(A) in panels of H rows, the last one filled up with zeros.
template <int H>
void pack_rows(const GemmCall& g, double* packed) {
  pack<Panels<Panel{H, 1}>>(g.m, g.k, rows_of_a(g), packed, g.k,
                            [alpha = g.alpha](auto v) { return alpha * v; });
}

// C := beta C. A zero beta does not look at C.
[[maybe_unused]] void dgemm_mscale(idx m, idx n, double beta, DMat c) {
  if (c.ld == m) m *= n, n = 1;  // short columns take longer than their elements
  for (idx j = 1; j <= n; ++j) {
    double* const column = &c(1, j);
    if (beta == 0)
      for (idx i = 0; i < m; ++i) column[i] = 0;
    else
      for (idx i = 0; i < m; ++i) column[i] *= beta;
  }
}
INLINE void apply_beta(const GemmCall& g) {
  if (g.beta != 1) dgemm_mscale(g.m, g.n, g.beta, g.c);
}
// Then only beta counts. No steps add nothing even if alpha is infinite.
INLINE bool adds_nothing(const GemmCall& g) { return g.alpha == 0 || g.k < 1; }

}  // namespace
