// One triangle of a symmetric matrix, and how it is cut under an update: diagonal blocks, and rectangles
// beside them, which are matrix products.
#pragma once

#include "blas/kernel/common/lanes.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

namespace sym {

// C := alpha op(A) op(B)^T + beta C on one triangle, with k columns in op(A) and op(B).
struct Update {
  Uplo uplo;
  Op trans;
  idx k;
  double alpha;
  CMat a, b;
  double beta;
  DMat c;

  // op(X) from row i and column l on.
  INLINE CMat rows(CMat x, idx i, idx l = 1) const { return trans == NoTrans ? x.from(i, l) : x.from(l, i); }
  // The part of the update from diagonal element i on.
  INLINE Update from(idx i) const {
    return {uplo, trans, k, alpha, rows(a, i), rows(b, i), beta, c.from(i, i)};
  }

  // The m x n rectangle of C at (i, j). How the product sums depends on its shape, so the rectangles that a
  // triangle is cut into are part of the result.
  void rectangle(idx i, idx m, idx j, idx n) const {
    if (m > 0 && n > 0)
      blas::SET::gemm.xdgemm(trans, other(trans), m, n, k, alpha, rows(a, i), rows(b, j), beta, c.from(i, j));
  }
  // In a triangle of order n, what shares its columns with the diagonal block of `order` at i.
  INLINE void same_columns(idx i, idx order, idx n) const {
    if (uplo == Upper) rectangle(1, i - 1, i, order);
    else rectangle(i + order, n - i - order + 1, i, order);
  }
  // What couples that block with all the later ones.
  INLINE void towards_later(idx i, idx order, idx n) const {
    if (uplo == Upper) rectangle(i, order, i + order, n - i - order + 1);
    else same_columns(i, order, n);
  }
};

// Calls f(put), where put(c, sum) is beta c + sum. For beta = 0 it is another function, which leaves c alone:
// where one function decides, compilers multiply before they know, and an infinity in C raises an exception.
template <class F>
INLINE void with_beta(double beta, F f) {
  if (beta == 0) f([]<class T>(T, T sum) INLINED { return sum; });
  else f([beta]<class T>(T c, T sum) INLINED { return madd(T{} + beta, c, sum); });
}

[[gnu::noinline]] void scale_triangle(Uplo uplo, idx n, double beta, DMat c) {
  if (beta == 1) return;
  for (idx j = 1; j <= n; ++j) {
    double* const x = &c(uplo == Upper ? 1 : j, j);
    const idx length = uplo == Upper ? j : n - j + 1;
    if (beta == 0)
      for (idx i = 0; i < length; ++i) x[i] = 0;
    else
      for (idx i = 0; i < length; ++i) x[i] *= beta;
  }
}

// L x L elements of a matrix in registers, a vector a column.
template <int L>
struct Square {
  V<L> column[L];

  INLINE Square(CMat x, idx i, idx j) {
    for (int q = 0; q < L; ++q) column[q] = load<L>(&x(i, j + q));
  }
  INLINE Square transposed() const {
    Square t = *this;
    if constexpr (L > 1) transpose<L>(t.column);
    return t;
  }
  INLINE void put(DMat x, idx i, idx j) const {
    for (int q = 0; q < L; ++q) store<L>(&x(i, j + q), column[q]);
  }
};

// Covers a triangle of order n with squares: f.operator()<L>(i, j) for the one of order L at (i, j). Those on
// the diagonal have order 1. Eight columns go together, so that their mirror image fills lines of the cache.
template <class F>
INLINE void each_square(Uplo uplo, idx n, F f) {
  constexpr int L = min(Set::lanes, 4);  // larger ones leave too much to the single elements
  const bool upper = uplo == Upper;
  const idx whole = round_down(n, L);
  const auto single = [&](idx low, idx high) {
    f.template operator()<1>(upper ? low : high, upper ? high : low);
  };
  for (idx first = 1; first <= whole; first += 8) {
    const idx last = min(first + 7, whole);
    for (idx i = upper ? 1 : first; i <= (upper ? last : whole); i += L)
      for (idx j = first; j <= last; j += L)
        if (upper ? i < j : i > j) f.template operator()<L>(i, j);
  }
  for (idx j = 1; j <= whole; j += L)
#pragma clang loop unroll(full)
    for (int q = 0; q < L; ++q)
#pragma clang loop unroll(full)
      for (int p = 0; p <= q; ++p) single(j + p, j + q);
  for (idx high = whole + 1; high <= n; ++high)
    for (idx low = 1; low <= high; ++low) single(low, high);
}

}  // namespace sym

}  // namespace
