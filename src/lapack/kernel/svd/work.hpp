// What all the drivers share.
#pragma once

#include <utility>

#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// What is left of the caller's work area.
struct Work {
  DArray p;
  idx length;

  Work after(idx n) const { return {p.from(n + 1), length - n}; }
  DArray take(idx n) { return std::exchange(*this, after(n)).p; }
  DMat take(idx m, idx n) { return {take(m * n).p, m}; }
};

// Continues an orthogonal matrix of order k to m x n entries of a larger one.
inline void continue_orthogonal(idx k, idx m, idx n, DMat a) {
  dlaset('A', m - k, k, 0, 0, a.from(k + 1, 1));
  dlaset('A', k, n - k, 0, 0, a.from(1, k + 1));
  dlaset('A', m - k, n - k, 0, 1, a.from(k + 1, k + 1));
}

}  // namespace lapack
