// Small products of the SSE sets: each element takes its products one after the other.
#pragma once

#include "blas/kernel/common/gemm/unblocked.hpp"

namespace {

// A product of up to 10 x 10 x 10 that is added to C. An alpha other than 1 waits for the finished sum.
bool added_in_turn(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  if (m > 10 || n > 10 || k < 1 || k > 10 || beta != 1) return false;
  if (alpha == 0) return true;
  alignas(16) double rows[100], scaled[10];
  Lines x{a.p, a.ld, true}, y{b.p, b.ld, tb != NoTrans};
  if (ta != NoTrans) {
    for (idx l = 0; l < k; ++l)
      for (idx i = 0; i < m; ++i) rows[i + l * m] = a(l + 1, i + 1);
    x = {rows, m, true};
  }
  const bool onto_c = alpha == 1 || k == 1;
  if (k == 1) {
    for (idx j = 0; j < n; ++j) scaled[j] = alpha * *y.from(j, 0).p;
    y = {scaled, 1, false};
  }
  const idx step = y.across ? y.ld : 1, column = y.across ? 1 : y.ld;
  using Fours = Panels<Panel{4}, Panel{2}, Panel{1}>;
  Fours::each(n, [&]<Panel Q>(idx j, idx) {
    Fours::each(m, [&]<Panel P>(idx i, idx) {
      const DMat to = c.from(i + 1, j + 1);
      Tile<P.width, Q.width> t{};
      if (onto_c) t = read<P.width, Q.width>(to);
      multiply(t, k, x.from(i, 0).p, x.ld, y.from(j, 0).p, step, column);
      if (onto_c) write(t, P.width, Q.width, to, [](auto, auto sum) { return sum; });
      else write(t, P.width, Q.width, to, [=](auto old, auto sum) { return old + alpha * sum; });
    });
  });
  return true;
}

}  // namespace
