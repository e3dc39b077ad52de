// Square matrices of every temper for the tests of LAPACK, and the truth about them in long double.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "support/dense.hpp"

namespace matrices {

using Vector = std::vector<double>;
using dense::epsilon;
inline constexpr double nan = std::numeric_limits<double>::quiet_NaN();

template <class T>
struct Square : dense::Rectangle<T> {
  explicit Square(int n) : dense::Rectangle<T>(n, n) {}
};
using Matrix = Square<double>;
using Exact = Square<long double>;

enum Kind { Random, Graded, NearlySingular, BadlyScaled, Huge, Tiny };
inline constexpr Kind kinds[]{Random, Graded, NearlySingular, BadlyScaled, Huge, Tiny};

// Well conditioned, but for what `kind` does to it.
inline Matrix matrix(int n, Kind kind) {
  std::mt19937 generator(n + kind);
  std::uniform_real_distribution<double> entry(-1, 1);
  Matrix a(n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i < n; ++i) {
      a(i, j) = entry(generator) / std::sqrt(n) + (i == j ? 2 : 0);
      if (kind == Graded) a(i, j) *= std::exp2(-20.0 * (i + j) / n);
      if (kind == NearlySingular && j == n / 2) a(i, j) *= i == j ? 1e-12 : i < j;
      if (kind == BadlyScaled) a(i, j) *= std::exp2(j % 3 * 300 - 300);
      if (kind == Huge) a(i, j) *= 1e300;
      if (kind == Tiny) a(i, j) *= 1e-300;
    }
  return a;
}

// By Gauss-Jordan elimination with row interchanges.
inline Exact inverse(const Matrix& matrix) {
  const int n = matrix.n;
  Exact a(n), x(n);
  a.entries.assign(matrix.entries.begin(), matrix.entries.end());
  for (int i = 0; i < n; ++i) x(i, i) = 1;
  for (int k = 0; k < n; ++k) {
    int pivot = k;
    for (int i = k; i < n; ++i)
      if (std::abs(a(i, k)) > std::abs(a(pivot, k))) pivot = i;
    const long double value = a(pivot, k);
    for (int j = 0; j < n; ++j) {
      std::swap(a(k, j), a(pivot, j));
      std::swap(x(k, j), x(pivot, j));
      a(k, j) /= value;
      x(k, j) /= value;
    }
    for (int i = 0; i < n; ++i) {
      const long double factor = a(i, k);
      if (i == k || factor == 0) continue;
      for (int j = 0; j < n; ++j) {
        a(i, j) -= factor * a(k, j);
        x(i, j) -= factor * x(k, j);
      }
    }
  }
  return x;
}

template <class T>
long double norm(char kind, const Square<T>& a) {
  return kind == 'I' ? dense::norm(dense::transposed(a)) : dense::norm(a);
}

template <class T>
std::vector<long double> product(bool transposed, const Square<T>& a, const Vector& x) {
  std::vector<long double> y(a.n);
  for (int i = 0; i < a.n; ++i)
    for (int j = 0; j < a.n; ++j) y[i] += (long double)(transposed ? a(j, i) : a(i, j)) * x[j];
  return y;
}

inline Vector right_side(const Matrix& a) {
  std::mt19937 generator(a.n);
  std::uniform_real_distribution<double> entry(-1, 1);
  Vector b(a.n);
  for (double& e : b) e = entry(generator) * double(norm('1', a));
  return b;
}

inline double largest(const Vector& x) {
  double most = 0;
  for (const double e : x) most = std::max(most, std::abs(e));
  return most;
}

// A triangle in one of its three storage schemes; what is not part of it is NaN there.
struct Triangle {
  enum Storage { Full, Packed, Band } storage;
  char uplo, diag;
  Matrix a;  // with what a unit diagonal means
  int kd;
  Vector stored{};

  Triangle(Storage storage, char uplo, char diag, const Matrix& full, int kd = 3)
      : storage(storage), uplo(uplo), diag(diag), a(full), kd(kd) {
    const int n = a.n;
    stored.assign(storage == Band ? (kd + 1) * n : storage == Full ? n * n : n * (n + 1) / 2, nan);
    int next = 0;
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < n; ++i) {
        const int below = uplo == 'L' ? i - j : j - i;
        if (below < 0 || (storage == Band && below > kd)) {
          a(i, j) = 0;
          continue;
        }
        const int place = storage == Packed ? next++
                          : storage == Full ? i + n * j
                                            : (uplo == 'L' ? i - j : kd + i - j) + (kd + 1) * j;
        if (below == 0 && diag == 'U') a(i, j) = 1;
        else stored[place] = a(i, j);
      }
  }
};

}  // namespace matrices
