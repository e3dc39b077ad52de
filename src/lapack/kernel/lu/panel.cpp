/*
 * Factors a matrix on one thread by panels of nb columns. factor cuts the matrix, factor_panel
 * calls factor again for each panel, and apply_panel brings the columns to its right up to date
 * before the next panel starts. A stop that the host asks for comes back through factor_panel and
 * factor as `stopped`.
 */
#include "lapack/kernel/lu/panel.hpp"

#include "blas/blas.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "lapack_ps/ps.hpp"

namespace lapack {

bool LuProgress::stops(idx column) const {
  const auto thread_number = std::int32_t(thread), step = std::int32_t(offset + column);
  return !silent && serv::progress(&thread_number, &step, "DGETRF", 6) != 0;
}

static idx block_size(idx m, idx n) { return ilaenv(BlockSize, "DGETRF", 'S', m, n); }

bool reports_once(idx m, idx n) {
  const idx nb = block_size(m, n);
  return nb <= 1 || nb >= min(m, n);
}

Info factor(idx m, idx n, DMat a, Array<idx> ipiv, LuProgress progress) {
  const idx steps = min(m, n), nb = block_size(m, n);
  const bool leaf = m >= n && n <= ps::leaf_columns, once = reports_once(m, n);
  idx zero = 0;
  if (leaf && once) {
    zero = ps::lu_leaf(m, n, a, ipiv);
  } else if (once) {  // wide
    // Silent, because the columns behind the square are not done yet; the report at the end covers
    // all n.
    zero = factor(m, m, a, ipiv, {.silent = true});
    apply_panel(m, 0, m, a, ipiv, m + 1, n - m);
  } else {
    for (idx j = 0; j < steps; j += nb) {
      const idx jb = min(steps - j, nb);
      const Info panel = factor_panel(m, j, jb, a, ipiv, progress);
      if (panel == stopped) return stopped;
      if (zero == 0) zero = panel;
      apply_panel(m, j, jb, a, ipiv, j + jb + 1, n - j - jb);
    }
    // apply_panel interchanged only columns to the right, so each panel still lacks the
    // interchanges of the later ones. With steps = 10 and nb = 4, columns 1 to 4 take those of
    // rows 5 to 10, columns 5 to 8 those of rows 9 and 10.
    for (idx j = 0; j + nb < steps; j += nb) interchange_rows(nb, a.from(1, j + 1), j + nb + 1, steps, ipiv);
    return zero;
  }
  return Info(progress.stops(n) ? stopped : zero);
}

Info factor_panel(idx m, idx from, idx n, DMat a, Array<idx> ipiv, LuProgress progress) {
  const Info zero =
      factor(m - from, n, a.from(from + 1, from + 1), ipiv.from(from + 1), progress.right_of(from));
  if (zero == stopped) return stopped;
  // factor counts rows from the panel's first: with from = 4, pivot 3 becomes row 7.
  for (idx i = from + 1; i <= from + n; ++i) ipiv(i) += from;
  return zero == 0 ? 0 : zero + from;
}

void apply_panel(idx m, idx from, idx n, DMat a, Array<const idx> ipiv, idx to, idx width) {
  if (width <= 0) return;
  const idx top = from + 1, below = top + n;
  interchange_rows(width, a.from(1, to), top, below - 1, ipiv);
  blas::xdtrsm(Left, Lower, NoTrans, Unit, n, width, 1, a.from(top, top), a.from(top, to));
  blas::xdgemm(NoTrans, NoTrans, m - below + 1, width, n, -1, a.from(below, top), a.from(top, to), 1,
               a.from(below, to));
}

}  // namespace lapack
