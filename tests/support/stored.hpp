// Matrices as the solvers of linear systems take them, with NaN wherever these must not look.
#pragma once

#include <ostream>
#include <utility>

#include "support/dense.hpp"

namespace stored {

using dense::Matrix;

enum Scheme { Full, Packed, Band };

// One triangle of a symmetric matrix.
struct Layout {
  Scheme scheme;
  char uplo;
  int n, kd = n;

  int ld() const { return (scheme == Band ? kd : n) + 2; }
  bool has(int i, int j) const { return (uplo == 'U' ? i <= j : i >= j) && std::abs(i - j) <= kd; }
  std::size_t place(std::size_t i, std::size_t j) const {
    if (scheme == Packed) return uplo == 'U' ? i + j * (j + 1) / 2 : i + j * (2 * n - j - 1) / 2;
    return (scheme == Full ? i : i - j + (uplo == 'U' ? kd : 0)) + ld() * j;
  }

  std::vector<double> store(const Matrix& a) const {
    std::vector<double> array(scheme == Packed ? n * (n + 1) / 2 : std::size_t(ld()) * n, NAN);
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i)
        if (has(i, j)) array[place(i, j)] = a(i, j);
    return array;
  }
  // The triangle with zeros beside it; all NaN if anything else in the array was written.
  Matrix triangle(std::vector<double> array) const {
    const Matrix a = dense::made_of(
        n, n, [&](int i, int j) { return has(i, j) ? std::exchange(array[place(i, j)], NAN) : 0; });
    return std::ranges::all_of(array, [](double x) { return std::isnan(x); }) ? a : Matrix(n, n, NAN);
  }
  Matrix lower(const std::vector<double>& array) const {
    return uplo == 'L' ? triangle(array) : transposed(triangle(array));
  }
  Matrix symmetric(const std::vector<double>& array) const {
    const Matrix l = lower(array);
    return dense::made_of(n, n, [&](int i, int j) { return l(std::max(i, j), std::min(i, j)); });
  }

  friend std::ostream& operator<<(std::ostream& out, const Layout& l) {
    return out << "FPB"[l.scheme] << l.uplo << " n " << l.n << " kd " << l.kd;
  }
};

// A general band, with `spare` rows on top for the fill-in.
struct BandLayout {
  int m, n, kl, ku, spare = kl;

  int ld() const { return spare + kl + ku + 2; }
  std::size_t place(int i, int j) const { return spare + ku + i - j + std::size_t(ld()) * j; }
  std::vector<double> store(const Matrix& a) const {
    std::vector<double> array(std::size_t(ld()) * n, NAN);
    for (int j = 0; j < n; ++j)
      for (int i = std::max(0, j - ku); i < std::min(m, j + kl + 1); ++i) array[place(i, j)] = a(i, j);
    return array;
  }

  friend std::ostream& operator<<(std::ostream& out, const BandLayout& l) {
    return out << l.m << " x " << l.n << " kl " << l.kl << " ku " << l.ku;
  }
};

// The diagonal that lies `above` places above the main one.
inline std::vector<double> diagonal_of(const Matrix& a, int above) {
  std::vector<double> d(std::max(0, a.n - std::abs(above)));
  for (int i = 0; i < int(d.size()); ++i) d[i] = above < 0 ? a(i - above, i) : a(i, i + above);
  return d;
}

// Each of these in both triangles.
inline std::vector<Layout> both(std::initializer_list<Layout> layouts) {
  std::vector<Layout> all;
  for (const Layout& l : layouts)
    for (const char uplo : {'U', 'L'}) all.push_back({l.scheme, uplo, l.n, l.kd});
  return all;
}
inline Layout full(int n) { return {Full, 'L', n}; }
inline Layout packed(int n) { return {Packed, 'L', n}; }
inline Layout banded(int n, int kd) { return {Band, 'L', n, kd}; }

inline Matrix symmetric(int n, unsigned seed = 1) {
  const Matrix a = dense::random(n, n, seed);
  return Matrix(a + transposed(a));
}
// The diagonal is no larger than it has to be.
inline Matrix definite(int n, int kd) {
  return Matrix(band(symmetric(n), kd, kd) + (3 * std::sqrt(std::min(n, 2 * kd + 1))) * dense::identity(n));
}

// Of A X = B, as a ratio that stays below 30.
inline double residual(const Matrix& a, const Matrix& x, const Matrix& b) {
  return ratio(a * x - b, norm(a) * norm(x));
}

}  // namespace stored
