// The matrix product.
#pragma once

#include <cmath>
#include <utility>
#include <vector>

#include "blas/kernel/common/gemm_variants.hpp"

namespace {

#include "../../../../tests/support/plain.hpp"

struct PlainProduct {
  static void xdgemm(GEMM_ARGUMENTS) { plain::xdgemm(ta, tb, m, n, k, alpha, a, b, beta, c); }
  static void dgemm_mscale(idx m, idx n, double beta, DMat c) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= m; ++i) plain::scale(beta, c(i, j));
  }
};
struct Product : PlainProduct, OwnProduct<PlainProduct>, NoDescriptor {};

}  // namespace
