// How every least-squares driver begins and ends: A and B are scaled into range, and the solution back.
#pragma once

#include <cmath>

#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {

struct ScaledProblem {
  static constexpr double least = safe_minimum / ulp;
  IntoRange of_a{0, least}, of_b{0, least};
  idx rows_of_b = 0;

  // A is m x n and the argument at `position`; B, two places on, has `rows` rows that count. A NaN in either
  // is reported as a wrong argument, and so is an infinity in A, which would scale all else to 0. If A is
  // zero, B becomes the solution: zero.
  Info scale(std::string_view name, int position, idx m, idx n, DMat a, idx rows, idx nrhs, DMat b) {
    rows_of_b = rows;
    const double norm_a = dlange('M', m, n, a, {});
    if (!std::isfinite(norm_a)) return first_wrong(name, {{true, position}});
    (of_a = {norm_a, least}).apply(m, n, a);
    if (solved()) {
      dlaset('A', max(m, n), nrhs, 0, 0, b);
      return 0;
    }
    const double norm_b = dlange('M', rows, nrhs, b, {});
    if (std::isnan(norm_b)) return first_wrong(name, {{true, position + 2}});
    (of_b = {norm_b, least}).apply(rows, nrhs, b);
    return 0;
  }
  bool solved() const { return of_a.norm == 0; }

  // If the solution has fewer rows than B, the squares of those behind it add up to the residual's.
  void undo(idx rows, idx nrhs, DMat x) const {
    of_a.apply(rows, nrhs, x);
    of_b.undo(max(rows, rows_of_b), nrhs, x);
  }
};

}  // namespace lapack
