// The diagonal blocks of a symmetric update of rank k, down to single sums.
#pragma once

#include "blas/kernel/common/sym_triangle.hpp"
#include "sym_facts.hpp"

namespace {

void update_diagonal(const Update& u, idx n) {
  for (idx j = 1; j <= n; ++j) {
    const Rows rows = triangle_rows(u.uplo, j, n);
    for (idx i = rows.first; i <= rows.last; ++i) {
      double sum = 0;
      for (idx l = 1; l <= u.k; ++l)
        sum += u.trans == NoTrans ? u.a(i, l) * u.a(j, l) : u.a(l, i) * u.a(l, j);
      u.c(i, j) = u.beta == 0 ? u.alpha * sum : madd(u.beta, u.c(i, j), u.alpha * sum);
    }
  }
}

void update_order4(const Update& u) { update_diagonal(u, 4); }

// Diagonal blocks of order 32; a shorter one stands last in an upper triangle and first in a lower one.
void update_unblocked(const Update& u, idx n) {
  constexpr idx block = 32;
  const idx short_one = u.uplo == Lower ? n % block : 0;
  for (idx i = 1, order; i <= n; i += order) {
    order = i == 1 && short_one > 0 ? short_one : min(block, n - i + 1);
    update_diagonal(u.from(i), order);
    u.beside(i, order, n);
  }
}

}  // namespace
