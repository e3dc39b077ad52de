// What the expert drivers share: the course of a solution, and the scaling around it.
#pragma once

#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// `condition` is the smallest scale factor divided by the largest, amax the largest entry of the matrix.
inline bool worth_scaling(double condition, double amax = 1) {
  constexpr double small = safe_minimum / ulp;
  return !(condition >= 0.1 && amax >= small && amax <= 1 / small);
}

// The scale factors of rows or columns. They are in use while the driver's EQUED is one of the letters.
struct Scaling {
  const char& equed;
  const char* letters;
  CArray factors;
  double condition = 1;

  bool used() const { return is_any(equed, letters); }

  // The test of factors that the caller gave; finds their condition.
  Test positive(idx n, int position) {
    if (!used() || n <= 0) return {false, position};
    constexpr double smallest = safe_minimum, largest = 1 / smallest;
    double least = largest, most = 0;
    for (idx i = 1; i <= n; ++i) {
      least = min(least, factors(i));
      most = max(most, factors(i));
    }
    if (least > 0) condition = max(least, smallest) / min(most, largest);
    return {least <= 0, position};
  }
  void apply(idx n, idx columns, DMat b) const {
    for (idx j = 1; j <= columns && used(); ++j)
      for (idx i = 1; i <= n; ++i) b(i, j) *= factors(i);
  }
  // From the solutions of the scaled system and their bounds to those of the caller's.
  void restore(idx n, idx columns, DMat x, DArray ferr) const {
    apply(n, columns, x);
    for (idx j = 1; j <= columns && used(); ++j) ferr(j) /= condition;
  }
};

struct Expert {
  char fact;  // F: the caller has the factors
  idx n, nrhs;
  CMat b;
  DMat x;
  double& rcond;

  // factor() copies A and factors it, estimate() sets rcond, and finish() turns the copy of B in X into the
  // refined solution. The result is that of factor(), or n + 1 if A is singular to working precision.
  template <class Factor, class Estimate, class Finish>
  Info solve(Factor factor, Estimate estimate, Finish finish) const {
    if (const Info failed = is(fact, 'F') ? Info(0) : factor()) {
      if (failed > 0) rcond = 0;
      return failed;
    }
    estimate();
    dlacpy('F', n, nrhs, b, x);
    finish();
    return rcond < eps ? n + 1 : 0;
  }
};

// The columns that count for the growth of the pivots, after such a result.
inline idx sound_columns(idx info, idx n) { return info > 0 ? min(info, n) : n; }

}  // namespace lapack
