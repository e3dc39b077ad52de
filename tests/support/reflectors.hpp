// Reflectors as the four orthogonal factorizations store them, multiplied out in long double.
#pragma once

#include <ostream>

#include "support/dense.hpp"

namespace dense {

struct Storage {
  const char* name;
  bool forward, columnwise;

  // Any form looks like QR after this, and the other way round.
  template <class T>
  Rectangle<T> to_qr(const Rectangle<T>& a) const {
    return reversed(columnwise ? a : transposed(a));
  }
  template <class T>
  Rectangle<T> from_qr(const Rectangle<T>& a) const {
    return columnwise ? reversed(a) : transposed(reversed(a));
  }
  template <class T>
  Rectangle<T> reversed(const Rectangle<T>& a) const {
    return forward ? a : made_of<T>(a.m, a.n, [&](int i, int j) { return a(a.m - 1 - i, a.n - 1 - j); });
  }
};
inline constexpr Storage storages[]{
    {"QR", true, true}, {"QL", false, true}, {"LQ", true, false}, {"RQ", false, false}};

// H(1) ... H(k) C for the reflectors below the diagonal of v; tau has k rows.
template <class T>
Exact reflected(const Matrix& v, const Matrix& tau, const Rectangle<T>& given) {
  Exact c(given);
  for (int j = 0; j < c.n; ++j)
    for (int k = tau.m - 1; k >= 0; --k) {
      long double sum = c(k, j);
      for (int i = k + 1; i < c.m; ++i) sum += v(i, k) * c(i, j);
      sum *= tau(k, 0);
      c(k, j) -= sum;
      for (int i = k + 1; i < c.m; ++i) c(i, j) -= sum * v(i, k);
    }
  return c;
}

// k orthogonal reflectors of order n in the form of QR, with NaNs where nothing is stored.
struct RandomReflectors {
  Matrix v, tau;

  RandomReflectors(int n, int k, unsigned seed = 1) : v(random(n, k, seed)), tau(k, 1) {
    for (int j = 0; j < k; ++j) {
      long double squares = 1;
      for (int i = 0; i < n; ++i)
        if (i <= j) v(i, j) = NAN;
        else squares += (long double)v(i, j) * v(i, j);
      tau(j, 0) = j == 2 ? 0 : double(2 / squares);
    }
  }
  Exact product() const { return reflected(v, tau, identity(v.m)); }
};

}  // namespace dense
