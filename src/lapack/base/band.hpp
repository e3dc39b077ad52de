// General matrices by their columns, in full or in band storage.
#pragma once

#include "lapack/base/triangle.hpp"

namespace lapack {

// With a leading dimension one shorter, a band is a full matrix as long as one stays inside it. `above` rows
// of the array stand above the diagonal.
template <class T>
Mat<T> as_full(Mat<T> ab, idx above) {
  return {ab.p ? ab.p + above : nullptr, ab.ld - 1};  // an empty array may be null
}

// m x n, with kl diagonals below the main one and ku above it.
template <class T>
struct Banded {
  idx m, n, kl, ku;
  Mat<T> a;

  INLINE Column column(idx j) const {
    const idx top = max<idx>(1, j - ku);
    return {&a(top, j), top, max<idx>(0, min(m, j + kl) - top + 1)};
  }
  // f(row, entry)
  template <class F>
  void each_in_column(idx j, F f) const {
    const Column stored = column(j);
    for (idx i = stored.row; i < stored.row + stored.n; ++i) f(i, a(i, j));
  }
};

template <class T>
Banded<T> general(idx m, idx n, Mat<T> a) {
  return {m, n, m, n, a};
}
template <class T>
Banded<T> general_band(idx m, idx n, idx kl, idx ku, Mat<T> ab) {
  return {m, n, kl, ku, as_full(ab, ku)};
}

}  // namespace lapack
