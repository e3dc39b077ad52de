// The innermost steps of the LU factorization for one processor: some columns at a time, with few passes over
// them.
#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "lapack/kernel/auxiliary/machine.hpp"
#include "lapack_ps/kernels.hpp"

namespace {

constexpr int W = Set::lanes;
using lapack::ps::leaf_columns;

// The first of the largest magnitudes, lane by lane. A NaN is never larger, and nothing is larger than a NaN
// in the first row.
template <int L>
struct Search {
  typedef long long Rows __attribute__((vector_size(8 * L)));
  V<L> largest;
  Rows row{}, next;

  INLINE explicit Search(double first) : largest(splat<L>(first)) {
    for (int l = 0; l < L; ++l) next[l] = l + 1;
  }
  INLINE void take(V<L> v) {
    const V<L> magnitude = __builtin_elementwise_abs(v);
    const Rows larger = magnitude > largest;
    largest = larger ? magnitude : largest;
    row = larger ? next : row;
    next += L;
  }
};

struct Pivot {
  double largest;
  idx row;

  INLINE void take(double magnitude, idx at) {
    if (magnitude > largest || (magnitude == largest && at < row)) largest = magnitude, row = at;
  }
};

// Column K of a leaf, from row K on: subtracts the K columns before it times u, the last of them still to be
// multiplied by `scale`, and finds the pivot among the results. m rows.
template <int K>
INLINE idx update_column(idx m, DMat a, double scale, const double* u) {
  double* const x = &a(K + 1, K + 1);
  const auto rows = [&]<int L>(idx i) {
    V<L> v = load<L>(x + i);
#pragma clang loop unroll(full)
    for (int k = 0; k < K; ++k) {
      double* const p = &a(K + 1, k + 1) + i;
      V<L> l = load<L>(p);
      if (k == K - 1) store<L>(p, l *= splat<L>(scale));
      v = madd(l, splat<L>(-u[k]), v);
    }
    store<L>(x + i, v);
    return v;
  };
  Pivot pivot { __builtin_fabs(rows.template operator()<1>(0)), 0 };
  Search<W> search(pivot.largest);
  idx i = 1;
  for (; i + W <= m; i += W) search.take(rows.template operator()<W>(i));
  for (int l = 0; l < W; ++l) pivot.take(search.largest[l], search.row[l]);
  for (; i < m; ++i) pivot.take(__builtin_fabs(rows.template operator()<1>(i)), i);
  return pivot.row;
}

void interchange(idx n, DMat a, idx i, idx k) {
  if (i == k) return;
  for (idx j = 1; j <= n; ++j) {
    const double moved = a(i, j);
    a(i, j) = a(k, j);
    a(k, j) = moved;
  }
}

template <int K>
idx eliminate(idx m, idx n, DMat a, Array<idx> ipiv, double scale, idx zero) {
  if constexpr (K < leaf_columns) {
    if (K >= min(m, n)) return zero;
    double u[leaf_columns];
    for (int i = 0; i < K; ++i) {
      double sum = a(i + 1, K + 1);
      for (int k = 0; k < i; ++k) sum = madd(a(i + 1, k + 1), -u[k], sum);
      a(i + 1, K + 1) = u[i] = sum;
    }
    const idx pivot = K + 1 + update_column<K>(m - K, a, scale, u);
    ipiv(K + 1) = pivot;
    const double value = a(pivot, K + 1);
    scale = 1;
    if (value == 0) {
      if (zero == 0) zero = K + 1;
    } else {
      interchange(n, a, K + 1, pivot);
      // The reciprocal of a smaller pivot could overflow.
      if (__builtin_fabs(value) >= lapack::dlamch('S')) scale = 1 / value;
      else
        for (idx i = K + 2; i <= m; ++i) a(i, K + 1) /= value;
    }
    if (K + 1 == min(m, n))
      for (idx i = K + 2; i <= m; ++i) a(i, K + 1) *= scale;
    return eliminate<K + 1>(m, n, a, ipiv, scale, zero);
  }
  return zero;
}

idx lu_leaf(idx m, idx n, DMat a, Array<idx> ipiv) { return eliminate<0>(m, n, a, ipiv, 1, 0); }

}  // namespace

constinit const lapack::ps::Lu lapack::ps::SET::lu{.lu_leaf = ::lu_leaf};
