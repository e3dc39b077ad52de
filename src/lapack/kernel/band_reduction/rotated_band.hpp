// Plane rotations on a symmetric band. A rotation in the plane (p, p + 1) mixes the two columns down to row
// p + kd + 1, where column p had nothing: that entry, the *fill*, is kept apart from the band. The rotation
// in the plane (p + kd, p + kd + 1) that removes it makes the next one kd rows further down, until it falls
// off the end.
#pragma once

#include "lapack/kernel/rotations/rotations.hpp"

namespace lapack {

// Either triangle in band storage, seen as a lower one: (i, j) with 0 <= i - j <= kd.
template <class T>
struct LowerBand {
  idx n, kd;
  T* p;
  idx down, right;

  static LowerBand of(Uplo uplo, idx n, idx kd, Mat<T> ab) {
    const idx inside = min(kd, max(0, n - 1));
    return uplo == Lower ? LowerBand{n, inside, ab.p, 1, ab.ld - 1}
                         : LowerBand{n, inside, ab.p + kd, ab.ld - 1, 1};
  }
  T& operator()(idx i, idx j) const { return p[(i - 1) * down + (j - 1) * right]; }
  // With its rows and columns in the opposite order.
  LowerBand reversed() const { return {n, kd, &(*this)(n, n), -right, -down}; }
};

// Rotates in the plane (p, p + 1), in the rows from column `first` on. Returns the fill, or 0.
inline double rotate(LowerBand<double> a, idx p, idx first, Rotation g) {
  for (idx j = first; j < p; ++j) g.turn(a(p, j), a(p + 1, j));
  double x = a(p, p), above = a(p + 1, p), below = above, y = a(p + 1, p + 1);
  g.turn(x, below), g.turn(above, y), g.turn(x, above), g.turn(below, y);
  a(p, p) = x, a(p + 1, p) = below, a(p + 1, p + 1) = y;
  const idx last = p + a.kd;
  for (idx i = p + 2; i <= min(last, a.n); ++i) g.turn(a(i, p), a(i, p + 1));
  double fill = 0;
  if (last < a.n) g.turn(fill, a(last + 1, p + 1));
  return fill;
}

}  // namespace lapack
