/*
 * Makes plane rotations for arrays of pairs and applies rotations to 2 x 2 symmetric matrices or
 * to a whole matrix. The routines share no state. dlasr hands rotations from the left to the ps
 * kernels and runs those from the right itself, one pair of columns at a time.
 */
#include "lapack/kernel/rotations/rotations.hpp"

#include "blas/blas.hpp"

namespace lapack {

void dlargv(idx n, DVec x, DVec y, DVec c) {
  for (idx i = 1; i <= n; ++i) {
    const double f = x(i), g = y(i);
    if (g == 0) {
      c(i) = 1;
    } else if (f == 0) {
      c(i) = 0, y(i) = 1, x(i) = g;
    } else if (std::abs(f) > std::abs(g)) {
      // Dividing by the larger entry keeps t * t at most 1, so the square cannot overflow. f = 4,
      // g = 3 give t = 0.75, length = 1.25, c = 0.8, s = 0.6, r = 5.
      const double t = g / f, length = std::sqrt(t * t + 1);
      c(i) = 1 / length, y(i) = t * c(i), x(i) = f * length;
    } else {
      const double t = f / g, length = std::sqrt(t * t + 1);
      // Here r takes the sign of g, whereas dlartg makes it positive.
      y(i) = 1 / length, c(i) = t * y(i), x(i) = g * length;
    }
  }
}

void dlar2v(idx n, double* first, double* second, DVec z, const double* cosines, CVec sines) {
  const DVec x{first, z.inc}, y{second, z.inc};
  for (idx i = 1; i <= n; ++i) {
    const double c = CVec{cosines, sines.inc}(i), s = sines(i);
    // The product from the left.
    const double m11 = c * x(i) + s * z(i), m12 = c * z(i) + s * y(i);
    const double m21 = c * z(i) - s * x(i), m22 = c * y(i) - s * z(i);
    // The product from the right; z is computed once because the result is symmetric.
    x(i) = c * m11 + s * m12;
    y(i) = c * m22 - s * m21;
    z(i) = c * m12 - s * m11;
  }
}

void dlasr(char side, char pivot, char direct, idx m, idx n, CArray c, CArray s, DMat a) {
  if (first_wrong("DLASR ", {letter<Side>(side, 1), letter(pivot, "VTB", 2), letter(direct, "FB", 3),
                             size(m, 4), size(n, 5), holds(a, m, 9)}) ||
      m == 0 || n == 0)
    return;
  const bool forward = is(direct, 'F'), top = is(pivot, 'T'), bottom = is(pivot, 'B');
  if (is(side, 'L')) {
    if (top) return forward ? ps::dlasr_ltf(m, n, c, s, a) : ps::dlasr_ltb(m, n, c, s, a);
    if (bottom) return forward ? ps::dlasr_lbf(m, n, c, s, a) : ps::dlasr_lbb(m, n, c, s, a);
    return forward ? ps::dlasr_lvf(m, n, c, s, a) : ps::dlasr_lvb(m, n, c, s, a);
  }
  for (idx step = 1; step < n; ++step) {
    const idx k = forward ? step : n - step;
    // For k = 2 and n = 4 the columns are 2 and 3 (V), 1 and 3 (T) or 2 and 4 (B).
    blas::xdrot(m, a.down(1, top ? 1 : k), a.down(1, bottom ? n : k + 1), c(k), s(k));
  }
}

}  // namespace lapack
