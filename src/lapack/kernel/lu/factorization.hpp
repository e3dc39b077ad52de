// An LU factorization under way, and the steps that it is made of whoever takes them.
#pragma once

#include "base/team.hpp"
#include "lapack/base/look_ahead.hpp"
#include "lapack/base/progress.hpp"
#include "lapack/base/worker.hpp"

namespace lapack {

// Spans are columns of the whole matrix, pivots its rows.
struct LuFactorization {
  idx m, n;
  DMat a;
  Array<idx> ipiv;
  Progress progress = {};
  idx zero = 0;  // the first on the diagonal of U so far

  double work() const { return double(m) * double(n) * double(min(m, n)) / 3; }
  // Factors columns that have all their updates, from the diagonal down; false when the host wants no more.
  // One thread at a time, from left to right.
  bool factor(Span block, Worker worker);
  // What a factored panel does to columns right of it.
  void update(Span panel, Span columns, Worker worker) const;
  // The interchanges of the steps, in some columns.
  void interchange(Span steps, Span columns) const;
  // Every panel before column `end` takes the interchanges that came after it.
  void interchange_left(idx end, idx nb, idx parts) const;

 private:
  bool factor_by_panels(Span block, idx nb, Worker worker);
  void factor_leaf(Span block);
};

// A report after every leaf of the tuned panels, and of the one block of columns behind them.
Progress lu_reports(idx m, Panels tuned, idx offset = 0);

// What a factored panel l, m x k, does to n columns that have its interchanges; on the calling thread.
void eliminate_beside(idx m, idx n, idx k, CMat l, DMat b);

}  // namespace lapack
