// Symmetric matrices that are hard for eigensolvers, their eigenvalues by plain means in long double, and
// what is asked of computed eigenpairs.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "support/stored.hpp"

namespace spectra {

using dense::Exact, dense::Matrix, stored::Layout;
using Values = std::vector<double>;

struct Tridiagonal {
  Values d, e;  // e has a spare element

  Tridiagonal(Values diagonal, Values beside) : d(diagonal), e(beside) { e.resize(d.size()); }
  explicit Tridiagonal(const Matrix& a) : d(a.n), e(a.n) {
    for (int i = 0; i < a.n; ++i) d[i] = a(i, i), e[i] = i + 1 < a.n ? a(i + 1, i) : 0;
  }
  int n() const { return int(d.size()); }
  Matrix full() const {
    return dense::made_of(n(), n(), [&](int i, int j) {
      return i == j ? d[i] : std::abs(i - j) == 1 ? e[std::min(i, j)] : 0;
    });
  }
};

// An orthogonally similar matrix with kd >= 1 diagonals on each side.
inline Matrix banded(const Matrix& given, int kd) {
  const int n = given.n;
  Exact a(given);
  for (int j = 0; j + kd + 1 < n; ++j) {
    std::vector<long double> v(n), w(n);
    long double tail = 0, vw = 0;
    for (int i = j + kd + 1; i < n; ++i) v[i] = a(i, j), tail += v[i] * v[i];
    if (tail == 0) continue;
    const long double head = a(j + kd, j);
    v[j + kd] = head + std::copysign(std::sqrt(tail + head * head), head);
    const long double tau = 2 / (tail + v[j + kd] * v[j + kd]);
    for (int k = j; k < n; ++k) {
      for (int i = j + kd; i < n; ++i) w[k] += tau * a(i, k) * v[i];
      vw += v[k] * w[k];
    }
    for (int k = j; k < n; ++k) w[k] -= tau / 2 * vw * v[k];
    for (int k = j; k < n; ++k)
      for (int i = j; i < n; ++i) a(i, k) -= v[i] * w[k] + w[i] * v[k];
  }
  return Matrix(dense::band(a, kd, kd));
}

// In ascending order, by bisection.
inline Values eigenvalues(const Matrix& a) {
  const Tridiagonal t(banded(a, 1));
  const long double bound = 2 * dense::norm(t.full());
  Values all;
  for (int k = 0; k < a.n; ++k) {
    long double low = -bound, high = bound;
    for (int step = 0; step < 58; ++step) {
      const long double x = (low + high) / 2;
      long double pivot = 1, beside = 0;
      int below = 0;
      for (int i = 0; i < a.n; beside = t.e[i++]) {
        pivot = t.d[i] - x - beside * beside / pivot;
        if (pivot == 0) pivot = -1e-2000L;
        below += pivot < 0;
      }
      (below > k ? high : low) = x;
    }
    all.push_back(double(high));
  }
  return all;
}

inline Matrix symmetric(const Matrix& a) {
  return dense::made_of(a.n, a.n, [&](int i, int j) { return a(std::max(i, j), std::min(i, j)); });
}
inline Matrix random_symmetric(int n, unsigned seed = 1) { return symmetric(dense::random(n, n, seed)); }
// The entries fall by `decades` powers of ten along the diagonal.
inline Matrix graded(const Matrix& a, double decades) {
  return dense::made_of(a.n, a.n,
                        [&](int i, int j) { return a(i, j) * std::pow(10, -decades * (i + j) / (2 * a.n)); });
}
template <class Value>
Matrix with_eigenvalues(int n, Value value) {
  const Matrix q = dense::orthogonal(n),
               d = dense::made_of(n, n, [&](int i, int j) { return i == j ? value(i) : 0; });
  return symmetric(Matrix(q * d * transposed(q)));
}
// Wilkinson's matrices of order 21, whose eigenvalues come in close pairs, one after the other.
inline Matrix glued(int n, double glue) {
  Tridiagonal t{Values(n), {}};
  for (int i = 0; i < n; ++i) t.d[i] = std::abs(i % 21 - 10), t.e[i] = i % 21 == 20 ? glue : 1;
  return t.full();
}
inline Matrix clustered(int n) {
  return with_eigenvalues(n, [](int i) { return i % 3 - 0.7 + i * 1e-15; });
}

struct Named {
  std::string name;
  Matrix a;
};
inline std::vector<Named> hard_matrices(int n) {
  Tridiagonal split(random_symmetric(n));
  for (int i = 0; i < n; ++i) split.e[i] *= i == 1 || i == 2 || i == n / 4 ? 0 : 1;
  return {{"random", random_symmetric(n)},
          {"clustered", clustered(n)},
          {"geometric",
           with_eigenvalues(n, [&](int i) { return std::pow(-1, i) * std::pow(1e-15, 1. * i / n); })},
          {"graded", graded(random_symmetric(n), 14)},
          {"split", split.full()},
          {"nearly the identity", Tridiagonal(Values(n, 1), Values(n, 1e-17)).full()},
          {"zero", Matrix(n, n)},
          {"of rank one", Matrix(dense::made_of(n, n, [](int, int) { return 1.; }))},
          {"glued by 1e-4", glued(n, 1e-4)},
          {"glued by 1e-8", glued(n, 1e-8)},
          {"glued by 1e-14", glued(n, 1e-14)}};
}
inline std::vector<Named> with_extreme_scales(int n) {
  auto all = hard_matrices(n);
  all.push_back({"tiny", 1e-250 * clustered(n)}), all.push_back({"huge", 1e250 * clustered(n)});
  return all;
}

inline double residual(const Matrix& a, const Values& w, const Matrix& z) {
  const auto scaled =
      dense::made_of<long double>(z.m, z.n, [&](int i, int j) { return (long double)z(i, j) * w[j]; });
  return dense::ratio(a * z - scaled, a.n * dense::norm(a));
}
// w must ascend and be the eigenvalues from number `first` on, counted from 0.
inline void expect_values(const Values& w, const Values& all, int first = 0, double bound = 30) {
  EXPECT_TRUE(std::is_sorted(w.begin(), w.end()));
  ASSERT_LE(first + w.size(), all.size());
  for (std::size_t i = 0; i < w.size(); ++i)
    ASSERT_NEAR(w[i], all[first + i], bound * all.size() * 0x1p-53 * std::max(-all.front(), all.back())) << i;
}
inline void expect_pairs(const Matrix& a, const Values& w, const Matrix& z) {
  EXPECT_TRUE(std::is_sorted(w.begin(), w.end()));
  EXPECT_LT(residual(a, w, z), 30);
  EXPECT_LT(dense::orthogonality(z), 30);
}

}  // namespace spectra
