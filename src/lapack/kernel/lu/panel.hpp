// One thread's steps of an LU factorization.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// Reports to the host which columns of the whole matrix are done.
struct LuProgress {
  idx thread = 0;
  idx offset = 0;  // columns to the left of the part that is reported on
  bool silent = false;

  // After the column: whether the host wants no more.
  bool stops(idx column) const;
  LuProgress right_of(idx columns) const { return {thread, offset + columns, silent}; }
};

// Whether a matrix is factored without a report in between.
bool reports_once(idx m, idx n);

// dgetrf on the calling thread.
Info factor(idx m, idx n, DMat a, Array<idx> ipiv, LuProgress progress);
// The same for the columns `from` + 1 to `from` + n of a matrix with m rows, from that row on. The pivots are
// rows of the matrix, the result is a column of it.
Info factor_panel(idx m, idx from, idx n, DMat a, Array<idx> ipiv, LuProgress progress);
// What this panel does to the `width` columns of the matrix that begin at column `to`.
void apply_panel(idx m, idx from, idx n, DMat a, Array<const idx> ipiv, idx to, idx width);

// dlaswp on the calling thread, for pivots side by side.
void interchange_rows(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv);

}  // namespace lapack
