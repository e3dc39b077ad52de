// Plane rotations. The rotation (c, s) turns (x, y) into (c x + s y, c y - s x).
#pragma once

#include <cmath>

#include "lapack/base/check.hpp"
#include "lapack/base/machine.hpp"
#include "lapack_ps/rotations.hpp"

namespace lapack {

// The rotation that turns (f, g) into (r, 0). For |f| > |g| the cosine is positive, else r is, unless f = 0.
// It stands in the innermost loops of the QR iterations.
inline void dlartg(double f, double g, double& c, double& s, double& r) {
  if (g == 0) {
    c = 1, s = 0, r = f;
    return;
  }
  if (f == 0) {
    c = 0, s = 1, r = g;
    return;
  }
  constexpr double small = dlamch('F'), large = dlamch('X');
  const bool f_leads = std::abs(f) > std::abs(g);
  double back = 1;
  for (int pass = 0; pass < 2; ++pass) {  // two bring every finite number into range
    const double size = std::abs(f_leads ? f : g);
    if (size > small && size < large) [[likely]]
      break;
    const double factor = size >= large ? small : large;
    f *= factor, g *= factor, back /= factor;
  }
  double length = std::sqrt(f * f + g * g);
  if (f_leads && f < 0) length = -length;
  c = f / length, s = g / length, r = length * back;
}

struct Rotation {
  double c, s;

  void turn(double& x, double& y) const {
    const double old = x;
    x = c * old + s * y, y = c * y - s * old;
  }
};

// The rotation that moves y into x.
inline Rotation annihilate(double& x, double& y) {
  Rotation g;
  dlartg(x, y, g.c, g.s, x);
  y = 0;
  return g;
}

// A rotation for each (x(i), y(i)): x gets the r, y the sines.
void dlargv(idx n, DVec x, DVec y, DVec c);
// Rotation i turns the symmetric matrix [x(i) z(i); z(i) y(i)] from both sides. x and y have the increment
// of z, the cosines that of the sines.
void dlar2v(idx n, double* x, double* y, DVec z, const double* c, CVec s);
using ps::dlartv;

// A := P A or A P' for a sequence P of rotations. Number k turns the rows or columns k and k + 1 (pivot V), 1
// and k + 1 (T), or k and the last (B); direct tells whether the first (F) or the last (B) begins.
void dlasr(char side, char pivot, char direct, idx m, idx n, CArray c, CArray s, DMat a);

}  // namespace lapack
