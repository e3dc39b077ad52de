// A driver scales a matrix whose entries are very small or very large before it begins, so that their
// products stay in range, and scales the results back in the end.
#pragma once

#include <cmath>

#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// The root of the safe minimum, over the spacing of the numbers at 1: the product of two rounding errors of
// such entries does not underflow.
inline constexpr double least_for_products = 0x1p-459;

struct IntoRange {
  double norm;    // the largest entry as the caller has it
  double scaled;  // what it becomes

  // A norm of 0 stays as it is, and so does a NaN.
  IntoRange(double norm, double least, double most)
      : norm(norm),
        scaled(norm > 0 && norm < least ? least
               : norm > most            ? most
                                        : norm) {}

  // Between least and 1 / least.
  IntoRange(double norm, double least) : IntoRange(norm, least, 1 / least) {}
  // Leaves an infinite entry to show in the results: scaling would turn all others into zeros.
  static IntoRange if_finite(double norm, double least, double most) {
    return {std::isfinite(norm) ? norm : 0, least, most};
  }

  explicit operator bool() const { return scaled < norm || scaled > norm; }

  // `type` tells dlascl which entries there are.
  void apply(idx m, idx n, DMat a, char type = 'G') const {
    if (*this) dlascl(type, 0, 0, norm, scaled, m, n, a);
  }
  void undo(idx m, idx n, DMat a, char type = 'G') const {
    if (*this) dlascl(type, 0, 0, scaled, norm, m, n, a);
  }
  void apply(idx n, DArray x) const { apply(n, 1, {x.p, max(1, n)}); }
  void undo(idx n, DArray x) const { undo(n, 1, {x.p, max(1, n)}); }
};

// To a largest entry of 1.
inline IntoRange to_one(double norm) { return IntoRange::if_finite(norm, 1, 1); }

}  // namespace lapack
