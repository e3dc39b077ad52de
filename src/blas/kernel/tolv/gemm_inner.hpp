// The layouts and kernels behind the inner names of the product.
#pragma once

#include "blas/kernel/common/gemm/inner.hpp"
#include "blas/kernel/common/gemm/sse.hpp"

namespace {

struct TolvFormat {
  static constexpr idx mr = 4, nr = 4, kr = 4;
  using Rows = Panels<Panel{4, 3}, Panel{2, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
};

// The lane beside an odd last row holds alpha times 0.
template <Op T>
void dgemm_copya(idx m, idx k, CMat a, double* packed, double alpha) {
  Packers<TolvFormat>::a<T>(m, k, a, packed, alpha);
  const idx width = m % 4 + 1;
  for (idx l = 0; m % 2 == 1 && l < k; ++l)
    packed[round_down(m, 4) * round_up(k, 4) + l * width + width - 1] = alpha * 0;
}

// C := beta C, whatever beta is: one for the even rows, one for the odd.
void scale_by_pair(idx m, idx n, const double* beta, DMat c) {
  for (idx j = 1; j <= n; ++j)
    for (idx i = 0; i < m; ++i) c(i + 1, j) *= beta[i % 2];
}

enum class FormOfB { Packed, Normal, Transposed };
enum class OldC { Kept, Zero, Scaled };

// C := A B + the old C, with A packed.
template <FormOfB Form, OldC Old>
void dgemm_inner(idx m, idx n, idx k, const double* a, const double* b, const idx* ldb, DMat c, void*,
                 const double* beta_pair) {
  if (m < 1) return;
  if (Old == OldC::Zero) dgemm_mscale(m, n, 0, c);
  if (Old == OldC::Scaled) scale_by_pair(m, n, beta_pair, c);
  const idx depth = round_up(k, 4), fours = m % 4 == 3 ? m : round_down(m, 4);
  const auto add = [&](idx j, idx columns, Lines lines) {
    add_tiles<4>(fours, columns, k, {a, 4 * depth}, lines, c.from(1, j + 1));
    add_tiles<2>(m - fours, columns, k, {a + fours * depth, 0}, lines, c.from(fours + 1, j + 1));
  };
  if constexpr (Form == FormOfB::Packed) each_panel<TolvFormat>(n, depth, {b, 4 * depth}, add);
  else add(0, n, {b, *ldb, Form == FormOfB::Transposed});
}

}  // namespace
