// The general rank-1 update.
#pragma once

#include "blas/kernel/common/sweep.hpp"

namespace {

// Columns whose factor is zero are left alone, whatever x holds.
void dger(idx m, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (m < 1 || n < 1 || alpha == 0) return;
  x = x.first(m), y = y.first(n);
  for (idx j = 1; j <= n; ++j) {
    const double t[]{alpha * y(j)};
    if (t[0] == 0) continue;
    const Run<double> column{&a(1, j)};
    if (x.inc == 1) add_columns<Chain>(m, {Run<const double>{x.p}}, t, column);
    else add_columns<Chain>(m, {x}, t, column);
  }
}

}  // namespace
