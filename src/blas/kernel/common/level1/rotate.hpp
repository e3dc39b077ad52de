// Plane rotations, plain and modified.
#pragma once

#include "blas/kernel/common/level1/axpy.hpp"

namespace {

void xdrot(idx n, DVec x, DVec y, double c, double s) {
  together(n, x, y, [=]<class T>(T& a, T& b) {
    const T old = a;
    a = madd(all<T>(c), old, all<T>(s) * b);
    b = madd(all<T>(c), b, -(all<T>(s) * old));
  });
}

INLINE double magnitude(double x) { return __builtin_fabs(x); }

void drotg(double* a, double* b, double* c, double* s) {
  const double scale = magnitude(*a) + magnitude(*b);
  double r = 0, z = 0;
  if (scale == 0) {
    *c = 1, *s = 0;
  } else {
    const bool a_leads = magnitude(*a) > magnitude(*b);
    const double ta = *a / scale, tb = *b / scale;
    r = scale * __builtin_sqrt(madd(ta, ta, tb * tb));
    if ((a_leads ? *a : *b) < 0) r = -r;
    *c = *a / r, *s = *b / r;
    if (a_leads) z = *s;
    else z = magnitude(*b) >= magnitude(*a) && *c != 0 ? 1 / *c : 1;
  }
  *a = r, *b = z;
}

// param holds the flag, h11, h21, h12, h22. The flag tells what H looks like: -2 the identity, -1 all entries
// given, 0 ones on the diagonal, 1 the other diagonal -1 and 1. Implied entries are neither read nor written.
void drotm(idx n, DVec x, DVec y, const double* param) {
  const double flag = param[0];
  if (flag == -2) return;
  if (flag > 0)
    together(n, x, y, [h11 = param[1], h22 = param[4]]<class T>(T& a, T& b) {
      const T old = a;
      a = madd(all<T>(h11), old, b), b = madd(all<T>(h22), b, -old);
    });
  else if (flag < 0)
    together(n, x, y, [h11 = param[1], h21 = param[2], h12 = param[3], h22 = param[4]]<class T>(T& a, T& b) {
      const T old = a;
      a = madd(all<T>(h11), old, all<T>(h12) * b), b = madd(all<T>(h21), old, all<T>(h22) * b);
    });
  else
    together(n, x, y, [h21 = param[2], h12 = param[3]]<class T>(T& a, T& b) {
      const T old = a;
      a = madd(all<T>(h12), b, old), b = madd(all<T>(h21), old, b);
    });
}

void drotmg(double* d1, double* d2, double* x1, double y1, double* param) {
  const auto no_rotation = [&] {
    param[0] = -1, param[1] = param[2] = param[3] = param[4] = 0;
    *d1 = *d2 = *x1 = 0;
  };
  if (*d1 < 0) return no_rotation();
  const double p2 = *d2 * y1;
  if (p2 == 0) {
    param[0] = -2;
    return;
  }
  const double p1 = *d1 * *x1, q2 = p2 * y1, q1 = p1 * *x1;
  const bool x_leads = magnitude(q1) > magnitude(q2);
  if (!x_leads && q2 < 0) return no_rotation();
  const double t = x_leads ? y1 / p1 : *x1 / p2, first = *d1 * t, second = *d2 * t;
  const double u = madd(first, second, 1.0), v = 1 / u;

  double h[2][2]{{x_leads ? 1 : first, x_leads ? second : 1}, {x_leads ? -first : -1, x_leads ? 1 : second}};
  double d[2]{(x_leads ? *d1 : *d2) * v, (x_leads ? *d2 : *d1) * v};
  double x = (x_leads ? *x1 : y1) * u, flag = x_leads ? 0 : 1;
  // No scaling brings these into range.
  if (d[0] < 0 || magnitude(d[0]) == __builtin_inf() || magnitude(d[1]) == __builtin_inf())
    return no_rotation();

  // Keeps d1 and d2 between 2^-24 and 2^24. The lower bound, also the factor that brings a value down, is the
  // decimal that the standard names: just below 2^-24, so that step rounds.
  constexpr double step = 4096, high = step * step, low = 5.960464477539e-8;
  for (int i = 0; i < 2; ++i) {
    if (d[i] == 0 || (magnitude(d[i]) > low && magnitude(d[i]) < high)) continue;
    flag = -1;
    const bool down = magnitude(d[i]) >= high;
    do {
      const double factor = down ? step : 1 / step;
      d[i] *= down ? low : high;
      h[i][0] *= factor, h[i][1] *= factor;
      if (i == 0) x *= factor;
    } while (down ? magnitude(d[i]) >= high : magnitude(d[i]) <= low);
  }

  *d1 = d[0], *d2 = d[1], *x1 = x, param[0] = flag;
  if (flag != 0) param[1] = h[0][0], param[4] = h[1][1];
  if (flag != 1) param[2] = h[1][0], param[3] = h[0][1];
}

}  // namespace
