// Bidiagonal matrices, and what holds for every singular value decomposition.
#pragma once

#include <gtest/gtest.h>

#include "support/dense.hpp"

namespace dense {

struct Bidiagonal {
  int n, sqre;  // 1: it has a column more
  std::vector<double> d, e;

  // entry(i, 0) stands on the diagonal, entry(i, 1) beside it.
  template <class Entry>
  Bidiagonal(int n, Entry entry, int sqre = 0) : n(n), sqre(sqre) {
    for (int i = 0; i < 2 * n - 1 + sqre; ++i) (i % 2 ? e : d).push_back(entry(i / 2, i % 2));
  }
  Matrix upper() const {
    return made_of(n, n + sqre, [&](int i, int j) { return j == i ? d[i] : j == i + 1 ? e[i] : 0; });
  }

  // Descending, each to high relative accuracy: by bisection on the symmetric tridiagonal matrix with a zero
  // diagonal and d, e, d, ... beside it, whose eigenvalues are plus and minus them.
  std::vector<long double> singular_values() const {
    const auto above = [&](long double x) {
      int count = 0;
      long double pivot = -x;
      for (std::size_t i = 0; i < d.size() + e.size(); ++i) {
        const long double entry = (i % 2 ? e : d)[i / 2];
        pivot = -x - entry * entry / (pivot == 0 ? -1e-30L * x : pivot);
        count += pivot > 0;
      }
      return count;
    };
    std::vector<long double> values;
    for (int k = 1; k <= n; ++k) {
      long double low = 1e-600L, high = 1e310L;
      for (int step = 0; step < 72; ++step) {
        const long double middle = std::sqrt(low * high);
        (above(middle) >= k ? low : high) = middle;
      }
      values.push_back(low);
    }
    return values;
  }
};

inline void expect_decomposition(const Matrix& a, const Matrix& u, const std::vector<double>& s,
                                 const Matrix& vt) {
  const int k = std::min(a.m, a.n);
  const Exact scaled =
      made_of<long double>(a.m, k, [&](int i, int j) { return (long double)u(i, j) * s[j]; });
  EXPECT_LT(ratio(a - scaled * part(vt, 0, 0, k, a.n), std::max(a.m, a.n) * norm(a)), 30);
  EXPECT_LT(orthogonality(u), 30);
  EXPECT_LT(orthogonality(transposed(vt)), 30);
}

inline bool shows_no_number(const std::vector<double>& values) {
  return std::ranges::any_of(values, [](double x) { return !std::isfinite(x); });
}

}  // namespace dense
