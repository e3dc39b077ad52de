// The passes of an equilibration for one processor.
#include "lapack_ps/scaling.hpp"
#include "blas/kernel/common/walk.hpp"

namespace {

using lapack::Banded;

constexpr int W = Set::lanes;

// f(Width<N>, i) for the rows from i of a column: a vector at a time, then one by one.
template <class F>
INLINE void along(lapack::Column column, F f) {
  const idx end = column.row + column.n;
  idx i = column.row;
  // With 10 rows starting at row 1 and W = 4, vectors begin at rows 1 and 5, and rows 9 and 10 go
  // singly.
  for (; i + W <= end; i += W) f(Width<W>{}, i);
#pragma clang loop unroll(disable) vectorize(disable)
  for (; i < end; ++i) f(Width<1>{}, i);
}

template <int N>
INLINE V<N> magnitudes(const double* x) {
  return __builtin_elementwise_abs(load<N>(x));
}
template <class T>
INLINE T larger(T so_far, T next) {
  // A NaN in `next` compares false and leaves `so_far` as it was. On vectors the choice is made
  // lane by lane.
  return so_far < next ? next : so_far;
}

void row_maxima(const Banded<const double>& matrix, DArray r) {
  const Banded a = matrix;
  // The maxima build up in `r` across the columns, so it must start at zero; a row with no stored
  // entries stays 0.
  for (idx i = 1; i <= a.m; ++i) r(i) = 0;
  for (idx j = 1; j <= a.n; ++j)
    along(a.column(j), [&]<int N>(Width<N>, idx i)
                           INLINED { store<N>(&r(i), larger(load<N>(&r(i)), magnitudes<N>(&a.a(i, j)))); });
}

// Measures each column as the row factors would leave it, so `r` must be final before the call. A
// column without stored rows gets 0.
void column_maxima(const Banded<const double>& a, CArray r, DArray c) {
  for (idx j = 1; j <= a.n; ++j) {
    // Whole vectors gather in `lanes` and leftover rows in `most`; the two meet after the column.
    V<W> lanes{};
    double most = 0;
    along(a.column(j), [&]<int N>(Width<N>, idx i) INLINED {
      const V<N> scaled = magnitudes<N>(&a.a(i, j)) * load<N>(&r(i));
      if constexpr (N == W) lanes = larger(lanes, scaled);
      else most = larger(most, scaled);
    });
    for (int l = 0; l < W; ++l) most = larger<double>(most, lanes[l]);
    c(j) = most;
  }
}

// The rows first: the product of both factors may overflow.
void scale_rows_and_columns(const Banded<double>& matrix, CArray r, CArray c) {
  const Banded a = matrix;
  for (idx j = 1; j <= a.n; ++j) {
    // A null `r` or `c` stands for factors of 1.
    const double factor = c.p ? c(j) : 1;
    along(a.column(j), [&]<int N>(Width<N>, idx i) INLINED {
      const V<N> x = load<N>(&a.a(i, j));
      // With r = c = 1e200 and x = 1e-300, r * x is 1e-100 and the result 1e100, while r * c would
      // be infinite.
      store<N>(&a.a(i, j), (r.p ? load<N>(&r(i)) * x : x) * factor);
    });
  }
}

}  // namespace

constinit const lapack::ps::Scaling lapack::ps::SET::scaling{
    .row_maxima = ::row_maxima,
    .column_maxima = ::column_maxima,
    .scale_rows_and_columns = ::scale_rows_and_columns};
