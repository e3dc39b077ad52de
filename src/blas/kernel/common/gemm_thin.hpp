// Products with few rows or few columns: one operand is small, and the other is read once, so copying it
// would cost more than the product. Each sum is the same as in the packed product.
#pragma once

#include "blas/kernel/common/gemm_packed.hpp"

namespace {

// Few rows: A is packed, whole panels of B are read in place.
template <class Facts>
void multiply_few_rows(idx m, idx n, idx k, double alpha, Lines a, Lines b, bool overwrite, DMat c, idx depth,
                       double* work) {
  using Kernel = PackedProduct<Facts>;
  constexpr idx nr = Facts::nr;
  constexpr Panel Q{nr};
  const idx step = b.across ? b.ld : 1, column = b.across ? 1 : b.ld, whole = round_down(n, nr);
  for (idx l = 0; l < k; l += depth) {
    const idx steps = min(k - l, depth);
    Kernel::pack_a(m, steps, a.from(0, l), work, steps, alpha);
    for (idx j = 0; j < whole; j += nr)
      Facts::Rows::each(m, [&]<Panel P>(idx i, idx rows) {
        Tile<P.used, nr> t{};
        Kernel::template sum<P, Q>(t, steps, work + i * steps, P.width, b.from(j, l).p, step, column);
        Kernel::put(t, rows, nr, overwrite && l == 0, c.from(i + 1, j + 1));
      });
    if (whole == n) continue;
    double* const rest = work + round_up(m, Facts::mr) * steps;
    Kernel::pack_b(steps, n - whole, b.from(whole, l), rest, steps);
    Kernel::multiply(m, n - whole, steps, {work, steps}, {rest, steps}, overwrite && l == 0,
                     c.from(1, whole + 1));
  }
}

// Few columns: B is packed, whole panels of A are read in place. Alpha is 1 or -1, which changes no rounding
// and can wait for the finished sums.
template <class Facts>
void multiply_few_columns(idx m, idx n, idx k, double alpha, Lines a, Lines b, bool overwrite, DMat c,
                          idx depth, double* work) {
  using Kernel = PackedProduct<Facts>;
  constexpr idx mr = Facts::mr;
  const idx whole = round_down(m, mr);
  const auto update = [=](auto old, auto sum) { return old + alpha * sum; };
  const auto put = [=](auto, auto sum) { return alpha * sum; };
  for (idx l = 0; l < k; l += depth) {
    const idx steps = min(k - l, depth);
    Kernel::pack_b(steps, n, b.from(0, l), work, steps);
    for (idx i = 0; i < whole; i += mr)
      Facts::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
        const DMat to = c.from(i + 1, j + 1);
        const double *pa = a.from(i, l).p, *pb = work + j * steps;
        if (a.across) {
          Tile<mr, Q.used> t{};
          // The rows two tiles further down: no two steps of the depth share a page, so the processor does
          // not see them coming.
          ::multiply(t, steps, pa, a.ld, pb, Q.width, 1, [=](idx s) {
            for (int q = 0; q < 4; ++q) __builtin_prefetch(pa + (s + q) * a.ld + 2 * mr);
          });
          if (overwrite && l == 0) write(t, mr, columns, to, put);
          else write(t, mr, columns, to, update);
        } else {
          Tile<Q.used, mr> t{};
          ::multiply(t, steps, pb, Q.width, pa, 1, a.ld);
          if (overwrite && l == 0) write_across(t, columns, to, put);
          else write_across(t, columns, to, update);
        }
      });
    if (whole == m) continue;
    double* const rest = work + round_up(n, Facts::nr) * steps;
    Kernel::pack_a(m - whole, steps, a.from(whole, l), rest, steps, alpha);
    Kernel::multiply(m - whole, n, steps, {rest, steps}, {work, steps}, overwrite && l == 0,
                     c.from(whole + 1, 1));
  }
}

}  // namespace
