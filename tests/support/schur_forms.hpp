// What the tests of nonsymmetric eigenproblems share: operands, and what Schur forms and eigenvectors must
// satisfy.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <complex>
#include <cstdint>

#include "support/dense.hpp"
#include "support/fortran.hpp"
#include "support/no_memory.hpp"

extern "C" {
void dgetrf_(), dgetri_();
}

namespace schur_forms {

using namespace dense;
using dense::random;
using fortran::call;
using Vector = std::vector<double>;
using Integers = std::vector<std::int32_t>;

inline constexpr double not_a_number = std::numeric_limits<double>::quiet_NaN(), infinity = HUGE_VAL;

// Calls are compared bit by bit, and the order of some sums would follow the addresses of their operands.
inline const auto same_bits_at_any_address = serv::cbwr_set(2);

struct Threads {
  explicit Threads(int count) : before(serv::set_num_threads_local(count)) {}
  ~Threads() { serv::set_num_threads_local(std::max(before, 0)); }  // before the first call it was -1
  int before;
};

inline Matrix from_rows(int n, const Vector& rows) {
  return made_of(int(rows.size()) / n, n, [&](int i, int j) { return rows[i * n + j]; });
}
inline bool all_finite(const Vector& x) {
  return std::ranges::all_of(x, [](double entry) { return std::isfinite(entry); });
}

// Large residuals are formed only in a few random directions.
inline Matrix directions(int n) { return n <= 80 ? identity(n) : random(n, 3, 77); }

// A = Q S Z' with orthogonal Q and Z.
inline void expect_equivalent(const Matrix& a, const Matrix& q, const Matrix& s, const Matrix& z,
                              double bound = 30) {
  const Matrix x = directions(a.n), y = directions(a.m);
  EXPECT_LT(ratio(a * x - q * (s * (transposed(z) * x)), std::max(a.m, a.n) * norm(a) * norm(x)), bound);
  EXPECT_LT(ratio(transposed(q) * (q * y) - y, a.m * norm(y)), bound);
  EXPECT_LT(ratio(transposed(z) * (z * x) - x, a.n * norm(x)), bound);
}

// Eigenvalues (re + i im) / beta.
struct Values {
  Vector re, im, beta;

  explicit Values(int n = 0) : re(n + 1), im(n + 1), beta(n + 1, 1.0) {}
  bool operator==(const Values&) const = default;
  bool finite() const { return all_finite(re) && all_finite(im) && all_finite(beta); }
};

inline int order_at(const Matrix& t, int k) { return k + 1 < t.n && t(k + 1, k) != 0 ? 2 : 1; }

inline void expect_quasi_triangular(const Matrix& t) {
  EXPECT_TRUE(t == band(t, 1, t.n));
  for (int k = 0; k + 2 < t.n; ++k) EXPECT_TRUE(t(k + 1, k) == 0 || t(k + 2, k + 1) == 0) << k;
}

// The eigenvalues of a Schur form, whose pairs must be standard.
inline Values values_of(const Matrix& t) {
  expect_quasi_triangular(t);
  Values w(t.n);
  for (int k = 0; k < t.n; ++k) w.re[k] = t(k, k);
  for (int k = 0; k + 1 < t.n; ++k) {
    if (t(k + 1, k) == 0) continue;
    EXPECT_TRUE(t(k, k) == t(k + 1, k + 1) && (t(k, k + 1) < 0) != (t(k + 1, k) < 0)) << k;
    w.im[k + 1] = -(w.im[k] = std::sqrt(std::abs(t(k, k + 1))) * std::sqrt(std::abs(t(k + 1, k))));
  }
  return w;
}

// A Schur form with the given orders of blocks and eigenvalues that lie apart, and a triangle that goes with
// it.
inline Matrix with_blocks(const std::vector<int>& orders, unsigned seed = 1) {
  int n = 0;
  for (const int order : orders) n += order;
  Matrix t = band(random(n, n, seed), 0, n);
  for (int k = 0; const int order : orders) {
    t(k, k) += k;
    if (order == 2) t(k + 1, k + 1) = t(k, k), t(k, k + 1) = 1.5 + t(k, k + 1), t(k + 1, k) = -0.75;
    k += order;
  }
  return t;
}
inline std::vector<int> mixed_orders(int blocks) {
  std::vector<int> orders;
  for (int k = 0; k < blocks; ++k) orders.push_back(1 + (k * k + k / 3) % 2);
  return orders;
}
inline Matrix triangle_for(const Matrix& s, unsigned seed = 2) {
  Matrix p = 0.5 * band(random(s.n, s.n, seed), 0, s.n);
  for (int k = 0; k < s.n; k += order_at(s, k)) {
    p(k, k) += 1.5;
    if (order_at(s, k) == 2) p(k, k + 1) = 0, p(k + 1, k + 1) = p(k, k);
  }
  return p;
}

// Every vector solves (beta A - alpha B) x = 0, or y^H (beta A - alpha B) = 0 on the left, and has the size
// 1: Euclidean, or by its largest |re| + |im|. Of many vectors only some are multiplied out.
inline void expect_eigenvectors(char side, Matrix a, Matrix b, const Values& w, const Matrix& v,
                                bool euclidean, double bound = 30) {
  using Complex = std::complex<long double>;
  const int n = a.n, step = 1 + n / 40;
  const long double a_norm = norm(a), b_norm = norm(b);
  if (side == 'R') a = transposed(a), b = transposed(b);
  for (int k = 0, count = 0; k < v.n; k += w.im[k] != 0 ? 2 : 1, ++count) {
    std::vector<Complex> x(n);
    long double size = 0, sum = 0, residual = 0;
    for (int i = 0; i < n; ++i) {
      x[i] = {v(i, k), w.im[k] == 0 ? 0 : side == 'R' ? v(i, k + 1) : -v(i, k + 1)};
      const long double entry = std::abs(x[i].real()) + std::abs(x[i].imag());
      size = euclidean ? size + std::norm(x[i]) : std::max(size, entry), sum += entry;
    }
    ASSERT_TRUE(std::isfinite(sum) && std::abs(size - 1) < 1e-13) << side << " vector " << k << ": " << size;
    if (count % step != 0) continue;
    const Complex alpha(w.re[k], w.im[k]);
    const long double beta = w.beta[k];
    for (int j = 0; j < n; ++j) {
      Complex ax, bx;
      for (int i = 0; i < n; ++i) ax += (long double)a(i, j) * x[i], bx += (long double)b(i, j) * x[i];
      residual += std::abs(beta * ax - alpha * bx);
    }
    ASSERT_LE(residual, bound * n * epsilon * (std::abs(beta) * a_norm + std::abs(alpha) * b_norm) * sum)
        << side << " vector " << k;
  }
}

// The matrix of X -> A X - X B on the columns of X, or with `times_left` = 0 or `times_right` = 0 one of its
// terms.
inline Matrix kronecker(const Matrix& a, const Matrix& b, double times_left = 1, double times_right = 1) {
  const int m = a.n;
  return made_of(m * b.n, m * b.n, [&](int i, int j) {
    return (i / m == j / m ? times_left * a(i % m, j % m) : 0) -
           (i % m == j % m ? times_right * b(j / m, i / m) : 0);
  });
}

// By the power method on the inverse.
inline double smallest_singular_value(Matrix a) {
  Integers pivots(a.n);
  Vector work(a.n);
  int info;
  call(dgetrf_, a.n, a.n, a, a.n, pivots, &info);
  if (info > 0) return 0;
  call(dgetri_, a.n, a, a.n, pivots, work, a.n, &info);
  Exact x(random(a.n, 1));
  long double growth = 0;
  for (int k = 0; k < 100; ++k) x = transposed(a) * (a * x), x = double(1 / (growth = norm(x))) * x;
  return double(1 / std::sqrt(growth));
}
inline void expect_estimate(double estimate, double exact) {
  EXPECT_TRUE(estimate > exact / 30 && estimate < exact * 30) << estimate << " for " << exact;
}

}  // namespace schur_forms
