// Products with few rows or few columns: one operand is small, and copying the other would cost as much as
// the product. So whole panels of that one are read in place; the sums are those of the packed product.
#pragma once

#include "blas/kernel/common/gemm/packed.hpp"

namespace {

// Few rows: B stays in place.
template <class Facts>
void multiply_few_rows(idx m, idx n, idx k, double alpha, Lines a, Lines b, bool overwrite, DMat c, idx depth,
                       double* work) {
  using Kernel = PackedProduct<Facts>;
  for (idx l = 0; l < k; l += depth) {
    const idx steps = min(k - l, depth);
    double* const rest = work + round_up(m, Facts::mr) * steps;
    Kernel::pack_a(m, steps, a.from(0, l), work, steps, alpha);
    Facts::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
      const bool whole = columns == Q.width;
      if (!whole) Kernel::pack_b(steps, columns, b.from(j, l), rest, steps);
      const double* pb = whole ? b.from(j, l).p : rest;
      const idx step = !whole ? Q.width : b.across ? b.ld : 1, column = !whole || b.across ? 1 : b.ld;
      Facts::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
        Tile<P.used, Q.used> t{};
        Kernel::template sum<P, Q>(t, steps, work + i * steps, P.width, pb, step, column);
        Kernel::put(t, rows, columns, overwrite && l == 0, c.from(i + 1, j + 1));
      });
    });
  }
}

// Few columns: A stays in place. Alpha is 1 or -1, which changes no rounding and can wait for the finished
// sums.
template <class Facts>
void multiply_few_columns(idx m, idx n, idx k, double alpha, Lines a, Lines b, bool overwrite, DMat c,
                          idx depth, double* work) {
  using Kernel = PackedProduct<Facts>;
  const auto update = [=](auto old, auto sum) { return old + alpha * sum; };
  const auto put = [=](auto, auto sum) { return alpha * sum; };
  for (idx l = 0; l < k; l += depth) {
    const idx steps = min(k - l, depth);
    double* const rest = work + round_up(n, Facts::nr) * steps;
    Kernel::pack_b(steps, n, b.from(0, l), work, steps);
    Facts::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
      const bool whole = rows == P.width;
      if (!whole) Kernel::pack_a(rows, steps, a.from(i, l), rest, steps, 1);
      const double* pa = whole ? a.from(i, l).p : rest;
      const idx step = whole ? a.ld : P.width;
      Facts::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
        const DMat to = c.from(i + 1, j + 1);
        const double* pb = work + j * steps;
        if (a.across || !whole) {
          Tile<P.used, Q.used> t{};
          // The rows two tiles further down: each step of the depth is on a page of its own, so the processor
          // does not see them coming.
          Kernel::template sum<P, Q>(t, steps, pa, step, pb, Q.width, 1, [=](idx s) {
            for (int q = 0; q < 4; ++q) __builtin_prefetch(pa + (s + q) * step + 2 * P.width);
          });
          if (overwrite && l == 0) write(t, rows, columns, to, put);
          else write(t, rows, columns, to, update);
        } else {
          Tile<Q.used, P.width> t{};
          Kernel::template sum<P, Q>(t, steps, pb, Q.width, pa, 1, a.ld);
          if (overwrite && l == 0) write_across(t, columns, to, put);
          else write_across(t, columns, to, update);
        }
      });
    });
  }
}

}  // namespace
