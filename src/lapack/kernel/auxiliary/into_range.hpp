// A driver scales a matrix whose entries are very small or very large before it begins, so that their
// products stay in range, and scales the results back in the end.
#pragma once

#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

struct IntoRange {
  double norm;    // the largest entry as the caller has it
  double scaled;  // what it becomes

  // A norm of 0 stays as it is, and so does a NaN.
  IntoRange(double norm, double least, double most)
      : norm(norm),
        scaled(norm > 0 && norm < least ? least
               : norm > most            ? most
                                        : norm) {}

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

}  // namespace lapack
