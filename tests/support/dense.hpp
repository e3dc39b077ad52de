// Matrices of any shape for the tests of factorizations and eigenproblems. Products and differences are
// formed in long double, so a residual is written as in the mathematics: ratio(a - q * r, m * norm(a)).
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace dense {

inline constexpr long double epsilon = 0x1p-53L;

// By columns, counted from 0. fortran::call takes it as an array.
template <class T>
struct Rectangle {
  int m, n;
  std::vector<T> entries;

  Rectangle(int m = 0, int n = 0, T all = 0) : m(m), n(n), entries(std::size_t(m) * n, all) {}
  template <class Other>
  explicit Rectangle(const Rectangle<Other>& a)
      : m(a.m), n(a.n), entries(a.entries.begin(), a.entries.end()) {}

  T& operator()(int i, int j) { return entries[i + std::size_t(m) * j]; }
  T operator()(int i, int j) const { return entries[i + std::size_t(m) * j]; }
  T* data() { return entries.data(); }
  const T* data() const { return entries.data(); }
  int ld() const { return std::max(1, m); }
  bool operator==(const Rectangle&) const = default;
};
using Matrix = Rectangle<double>;
using Exact = Rectangle<long double>;

// The matrix of entry(i, j).
template <class T = double, class Entry>
Rectangle<T> made_of(int m, int n, Entry entry) {
  Rectangle<T> a(m, n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i < m; ++i) a(i, j) = T(entry(i, j));
  return a;
}

inline Matrix identity(int n) {
  return made_of(n, n, [](int i, int j) { return i == j; });
}
inline Matrix diagonal(int m, int n, const std::vector<double>& d) {
  return made_of(m, n, [&](int i, int j) { return i == j ? d[i] : 0; });
}
// Zeros with a sign, which print as -0 and turn 1 / x and roots around.
inline bool has_minus_zero(const std::vector<double>& x) {
  return std::ranges::any_of(x, [](double entry) { return entry == 0 && std::signbit(entry); });
}
// Evenly spread over -1 to 1.
inline Matrix random(int m, int n, unsigned seed = 1) {
  std::mt19937_64 generator(seed);
  return made_of(m, n, [&](int, int) { return double(generator() >> 11) * 0x1p-52 - 1; });
}

template <class T>
Rectangle<T> transposed(const Rectangle<T>& a) {
  return made_of<T>(a.n, a.m, [&](int i, int j) { return a(j, i); });
}
// m x n entries from (row, column) on.
template <class T>
Rectangle<T> part(const Rectangle<T>& a, int row, int column, int m, int n) {
  return made_of<T>(m, n, [&](int i, int j) { return a(row + i, column + j); });
}
// The diagonal with `lower` diagonals below it and `upper` above.
template <class T>
Rectangle<T> band(const Rectangle<T>& a, int lower, int upper) {
  return made_of<T>(a.m, a.n, [&](int i, int j) { return i - j <= lower && j - i <= upper ? a(i, j) : 0; });
}

template <class A, class B>
Exact operator*(const Rectangle<A>& a, const Rectangle<B>& b) {
  const Rectangle<A> rows = transposed(a);
  return made_of<long double>(a.m, b.n, [&](int i, int j) {
    const A* x = rows.data() + std::size_t(a.n) * i;
    const B* y = b.data() + std::size_t(b.m) * j;
    long double sum = 0;
    for (int k = 0; k < a.n; ++k) sum += (long double)x[k] * y[k];
    return sum;
  });
}
template <class T>
Rectangle<T> operator*(double factor, const Rectangle<T>& a) {
  return made_of<T>(a.m, a.n, [&](int i, int j) { return factor * a(i, j); });
}
template <class A, class B>
Exact operator+(const Rectangle<A>& a, const Rectangle<B>& b) {
  return made_of<long double>(a.m, a.n, [&](int i, int j) { return (long double)a(i, j) + b(i, j); });
}
template <class A, class B>
Exact operator-(const Rectangle<A>& a, const Rectangle<B>& b) {
  return made_of<long double>(a.m, a.n, [&](int i, int j) { return (long double)a(i, j) - b(i, j); });
}

// The largest column sum. A NaN makes it NaN, and so fails every bound.
template <class T>
long double norm(const Rectangle<T>& a) {
  long double largest = 0;
  for (int j = 0; j < a.n; ++j) {
    long double sum = 0;
    for (int i = 0; i < a.m; ++i) sum += std::abs(a(i, j));
    if (sum > largest || std::isnan(sum)) largest = sum;
  }
  return largest;
}

// A residual in units of scale * epsilon. A backward stable routine stays below 30.
inline double ratio(const Exact& residual, long double scale) {
  const long double size = norm(residual);
  return size == 0 ? 0 : double(size / (scale * epsilon));
}
// How far the columns are from orthonormal, as such a ratio.
inline double orthogonality(const Matrix& q) { return ratio(transposed(q) * q - identity(q.n), q.m); }

// Orthogonal to working precision: a product of random reflectors.
inline Matrix orthogonal(int n, unsigned seed = 1) {
  const Matrix vectors = random(n, std::min(n, 20), seed);
  Exact q(identity(n));
  for (int k = 0; k < vectors.n; ++k) {
    const Matrix v = part(vectors, 0, k, n, 1);
    const Exact qv = q * v;
    const long double tau = 2 / (transposed(v) * v)(0, 0);
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i) q(i, j) -= tau * qv(i, 0) * v(j, 0);
  }
  return Matrix(q);
}
inline Matrix with_singular_values(int m, int n, const std::vector<double>& values, unsigned seed = 1) {
  return Matrix(orthogonal(m, seed) * diagonal(m, n, values) * orthogonal(n, seed + 1));
}

}  // namespace dense
