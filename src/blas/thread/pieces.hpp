// What the drivers of levels 1 and 2 share: pieces of a vector and the joining of partial results.
#pragma once

#include "base/team.hpp"

// Elements from .. from+n-1 (counted from 0) of a vector of `length`, again as a BLAS vector.
template <class T>
Vec<T> piece(Vec<T> v, idx length, Span s) {
  return {v.p + (v.inc >= 0 ? s.from : s.from + s.n - length) * v.inc, v.inc};
}

// value + the `count` partial results p[0], p[stride] ..., in an order that depends on their number alone.
inline double combine(const double* p, idx count, idx stride, double value) {
  double even[8]{}, odd[8]{};
  idx t = 0;
  for (; t + 16 <= count; t += 16)
    for (int j = 0; j < 8; ++j) even[j] += p[(t + 2 * j) * stride], odd[j] += p[(t + 2 * j + 1) * stride];
  const auto join = [](const double* s) {
    return ((s[0] + s[1]) + (s[2] + s[3])) + ((s[4] + s[5]) + (s[6] + s[7]));
  };
  double a = join(even), b = join(odd);
  for (; t + 2 <= count; t += 2) a += p[t * stride], b += p[(t + 1) * stride];
  if (t < count) value += p[t * stride];
  return value + (a + b);
}
