// What the tests of the triangular solves and products share.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <vector>

#include "base/views.hpp"

namespace triangles {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

struct Letters {
  Side side;
  Uplo uplo;
  Op op;
  Diag diag;
};
template <class F>
void each_case(F f) {
  for (const Side side : {Left, Right})
    for (const Uplo uplo : {Upper, Lower})
      for (const Op op : {NoTrans, Trans})
        for (const Diag diag : {NonUnit, Unit}) {
          const char letters[]{side, uplo, op, diag, 0};
          SCOPED_TRACE(letters);
          f(Letters{side, uplo, op, diag});
          if (testing::Test::HasFatalFailure()) return;
        }
}

// NaN wherever no element lies: in the gaps between the columns, and `shift` doubles before the first.
struct Matrix {
  idx m, n, ld, shift;
  std::vector<double> v;

  Matrix(idx m, idx n, idx gap = 3, idx shift = 0)
      : m(m), n(n), ld(m + gap), shift(shift), v(shift + ld * (n - 1) + m, nan) {}
  DMat mat() { return {v.data() + shift, ld}; }
  template <class F>
  Matrix& fill(F f) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= m; ++i) mat()(i, j) = f(i, j);
    return *this;
  }
  // Only what the letters allow a routine to read.
  template <class Own, class Other>
  Matrix& fill_triangle(Letters l, Own own, Other other) {
    return fill([&](idx i, idx j) {
      if (i == j) return l.diag == Unit ? nan : double(own());
      return (i < j) == (l.uplo == Upper) ? double(other()) : nan;
    });
  }
};
inline Matrix right_hand_sides(Letters l, idx order, idx count, idx gap = 3, idx shift = 0) {
  return l.side == Left ? Matrix(order, count, gap, shift) : Matrix(count, order, gap, shift);
}

// From -limit to limit.
inline int draw(int limit) {
  static std::uint32_t seed = 1;
  return int((seed = seed * 1664525 + 1013904223) >> 8) % (2 * limit + 1) - limit;
}
inline double inexact() { return draw(100000) / 99991.0; }

// NaN equals NaN; the sign of a zero counts if `signs` says so.
inline testing::AssertionResult same(const Matrix& found, const Matrix& expected, bool signs = true) {
  for (std::size_t k = 0; k < found.v.size(); ++k) {
    const double x = found.v[k], y = expected.v[k];
    if ((std::isnan(x) && std::isnan(y)) || (x == y && (!signs || std::signbit(x) == std::signbit(y))))
      continue;
    const idx at = idx(k) - found.shift;
    return testing::AssertionFailure() << "(" << at % found.ld + 1 << ", " << at / found.ld + 1 << ") of "
                                       << found.m << " x " << found.n << " is " << x << ", not " << y;
  }
  return testing::AssertionSuccess();
}

}  // namespace triangles
