// Plane rotations, plain and modified.
#pragma once

#include "blas/kernel/common/level1/together.hpp"

namespace {

void xdrot(idx n, DVec x, DVec y, double c, double s) {
  together(n, x, y, [=]<class T>(T& a, T& b) {
    const T old = a;
    a = madd(all<T>(c), old, all<T>(s) * b);
    b = madd(all<T>(c), b, -(all<T>(s) * old));
  });
}

void drotg(double* a, double* b, double* c, double* s) {
  // Without this the compiler divides before it has looked, and a host that traps dies.
#pragma clang fp exceptions(maytrap)
  double x = *a, y = *b, scale = magnitude(x) + magnitude(y), unit = 1, r = 0, z = 0;
  // The sum could overflow, and a subnormal r has too few digits for c and s.
  if (scale < 0x1p-1021) unit = 0x1p-100;
  else if (__builtin_isinf(scale)) unit = 0x1p100;
  if (unit != 1) x *= 1 / unit, y *= 1 / unit, scale = magnitude(x) + magnitude(y);
  if (scale == 0) {
    *c = 1, *s = 0;
  } else {
    const bool a_leads = magnitude(x) > magnitude(y);
    const double tx = x / scale, ty = y / scale;
    r = scale * __builtin_sqrt(madd(tx, tx, ty * ty));
    if ((a_leads ? x : y) < 0) r = -r;
    *c = x / r, *s = y / r;
    // One number from which c and s can be rebuilt.
    if (a_leads) z = *s;
    else if (*c == 0 || (__builtin_isnan(scale) && !Level1Facts::nan_in_z)) z = 1;
    else z = 1 / *c;
  }
  *a = r * unit, *b = z;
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

// A row of H and the scale factor that goes with it.
struct ScaledRow {
  double d, left, right;
  double x = 0;  // what the row makes of (x1, y1)

  // Brings d between 2^-24 and 2^24 at the cost of the row, and tells whether it was outside. The lower
  // bound, also the factor that brings d down, is a decimal just below 2^-24, so that step rounds.
  INLINE bool rescale() {
    constexpr double root = 4096, high = root * root, low = 5.960464477539e-8;
    const auto step = [&](double for_d, double for_row) {
      d *= for_d, left *= for_row, right *= for_row, x *= for_row;
    };
    if (__builtin_isnan(d)) {
      if (Level1Facts::nan_scale == NanScale::stepped) step(high, 1 / root);
      return Level1Facts::nan_scale != NanScale::left;
    }
    if (d == 0 || (magnitude(d) > low && magnitude(d) < high)) return false;
    if (magnitude(d) >= high)
      while (magnitude(d) >= high) step(low, root);
    else
      while (magnitude(d) <= low) step(high, 1 / root);
    return true;
  }
};

void drotmg(double* d1, double* d2, double* x1, double y1, double* param) {
#pragma clang fp exceptions(maytrap)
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
  const double t = x_leads ? y1 / p1 : *x1 / p2, t1 = *d1 * t, t2 = *d2 * t;
  const double u = madd(t1, t2, 1.0), v = 1 / u;
  ScaledRow upper = x_leads ? ScaledRow{*d1 * v, 1, t2, *x1 * u} : ScaledRow{*d2 * v, t1, 1, y1 * u};
  ScaledRow lower = x_leads ? ScaledRow{*d2 * v, -t1, 1} : ScaledRow{*d1 * v, -1, t2};
  // No scaling brings these into range.
  if (upper.d < 0 || __builtin_isinf(upper.d) || __builtin_isinf(lower.d)) return no_rotation();

  double flag = x_leads ? 0 : 1;
  if (upper.rescale()) flag = -1;
  if (lower.rescale()) flag = -1;
  *d1 = upper.d, *d2 = lower.d, *x1 = upper.x, param[0] = flag;
  if (flag != 0) param[1] = upper.left, param[4] = lower.right;
  if (flag != 1) param[2] = lower.left, param[3] = upper.right;
}

}  // namespace
