// The blocks of D, as ipiv tells them. A lower triangle was factored from its first column on, an upper one
// from its last. Before each block, its column that lies towards the rest changed places with a row of that
// rest: ipiv has this row, or for a block of order 2 its negative in both places. A column of multipliers
// does not have the interchanges that came after it.
#pragma once

#include <cstdlib>
#include <utility>

#include "base/team.hpp"
#include "lapack/base/triangle.hpp"

namespace lapack {

struct PivotBlock {
  idx outer, inner;  // the column that was met first, and the one towards the rest; the same for order 1
  idx partner;       // of the inner one

  idx low() const { return min(outer, inner); }
  idx high() const { return max(outer, inner); }
  bool single() const { return outer == inner; }
  Span columns() const { return {low() - 1, high() - low() + 1}; }
};

struct Pivots {
  Uplo uplo;
  idx n;
  Array<const idx> ipiv;

  Span all() const { return {0, n}; }
  // What was still to be factored after these columns, and what of a panel had been before them.
  Span rest(Span columns) const {
    return uplo == Lower ? Span{columns.end(), n - columns.end()} : Span{0, columns.from};
  }
  Span earlier(Span columns, Span panel) const {
    return uplo == Lower ? Span{panel.from, columns.from - panel.from}
                         : Span{columns.end(), panel.end() - columns.end()};
  }

  // The column that comes in this step, or the step in which this column came.
  idx column(idx step) const { return uplo == Lower ? step : n + 1 - step; }
  // Where a panel ends that begins behind the first `done` columns: it has `width` of them, or one less, so
  // that no block is cut. If more than the `known` ones belong to it, the result is `done`.
  idx panel_end(idx done, idx width, idx known) const {
    const idx least = n - done <= width ? n : done + width - 1;
    if (known < least) return done;
    while (done < least) done += ipiv(column(done + 1)) < 0 ? 2 : 1;
    return done;
  }

  // f(block) in the order of the factorization, or for Trans in the opposite one.
  template <class F>
  void each_block(Span columns, Op op, F f) const {
    const bool rising = (uplo == Lower) == (op == NoTrans);
    for (idx done = 0; done < columns.n;) {
      const idx k = rising ? columns.from + done + 1 : columns.end() - done;
      const idx order = ipiv(k) < 0 && done + 1 < columns.n ? 2 : 1,
                far = rising ? k + order - 1 : k - order + 1;
      f(op == NoTrans ? PivotBlock{k, far, std::abs(ipiv(k))} : PivotBlock{far, k, std::abs(ipiv(k))});
      done += order;
    }
  }

  // f(panel) likewise, for panels of whole blocks that have nb or nb + 1 columns.
  template <class F>
  void each_panel(idx nb, Op op, F f) const {
    Span panel{};
    each_block(all(), op, [&](const PivotBlock& block) {
      const Span more = block.columns();
      panel = {panel.n == 0 ? more.from : min(panel.from, more.from), panel.n + more.n};
      if (panel.n >= nb) f(std::exchange(panel, {}));
    });
    if (panel.n > 0) f(panel);
  }

  // The multipliers of a panel, whose columns L holds with all n rows, take its later interchanges; for Trans
  // they are rid of them.
  void carry_interchanges(Span panel, Op op, DMat l) const {
    each_block(panel, op, [&](const PivotBlock& block) {
      if (block.inner == block.partner) return;
      const Span columns = earlier(block.columns(), panel);
      for (idx j = columns.from - panel.from + 1; j <= columns.end() - panel.from; ++j)
        std::swap(l(block.inner, j), l(block.partner, j));
    });
  }

  // The first block of order 1 that is zero, or 0.
  idx first_zero(const Triangle& a) const {
    for (idx step = 1; step <= n; ++step)
      if (const idx k = column(step); ipiv(k) > 0 && a.diagonal(k) == 0) return k;
    return 0;
  }
};

}  // namespace lapack
