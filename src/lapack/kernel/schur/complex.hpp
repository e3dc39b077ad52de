// Complex numbers as the eigenvectors of real matrices need them, with the same words for real ones.
#pragma once

#include <cmath>

#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack::schur {

struct Complex {
  double re, im;

  Complex(double re = 0, double im = 0) : re(re), im(im) {}
};

inline Complex operator+(Complex x, Complex y) { return {x.re + y.re, x.im + y.im}; }
inline Complex operator-(Complex x, Complex y) { return {x.re - y.re, x.im - y.im}; }
inline Complex operator*(double x, Complex y) { return {x * y.re, x * y.im}; }
inline Complex operator*(Complex x, Complex y) {
  return {x.re * y.re - x.im * y.im, x.re * y.im + x.im * y.re};
}
inline Complex operator/(Complex x, double y) { return {x.re / y, x.im / y}; }
inline Complex operator/(Complex x, Complex y) {
  Complex quotient;
  dladiv(x.re, x.im, y.re, y.im, quotient.re, quotient.im);
  return quotient;
}
inline Complex conjugate(Complex x) { return {x.re, -x.im}; }
inline double modulus(Complex x) { return dlapy2(x.re, x.im); }

// The cheap measure that pivots, scalings and normalizations go by.
inline double magnitude(double x) { return std::abs(x); }
inline double magnitude(Complex x) { return std::abs(x.re) + std::abs(x.im); }

// A real vector in one column, or a complex one in two.
struct Parts {
  DMat columns;
  idx count;

  Complex operator()(idx i) const { return {columns(i, 1), count == 2 ? columns(i, 2) : 0}; }
  void set(idx i, Complex x) const {
    columns(i, 1) = x.re;
    if (count == 2) columns(i, 2) = x.im;
  }
  // Of the entries first to last.
  double largest(idx first, idx last) const {
    double value = 0;
    for (idx i = first; i <= last; ++i) value = max(value, magnitude((*this)(i)));
    return value;
  }
  void scale(idx first, idx last, double factor) const;
};

}  // namespace lapack::schur
