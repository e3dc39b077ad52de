// The innermost steps of the LU factorization for one processor: some columns at a time, with few passes over
// them.
#include "lapack_ps/lu.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "lapack/base/machine.hpp"
#include "serv/scratch.hpp"

namespace {

constexpr int W = Set::lanes;
using lapack::ps::leaf_columns, lapack::ps::panel_unit, lapack::ps::thin_panel;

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
      if (__builtin_fabs(value) >= lapack::safe_minimum) scale = 1 / value;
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

// Three vectors of rows: with the sums of a tile they fill the registers.
constexpr int tile_rows = 3 * W, tile_columns = W == 8 ? 8 : 4;

// C -= L U for m rows, a multiple of H, with a copy of L in the order of the tiles.
template <int H>
INLINE void subtract_rows(idx m, idx n, idx k, CMat l, CMat u, DMat c, double* copy) {
  constexpr int L = tile_lanes<H>;
  for (idx q = 0; q < k; ++q)
#pragma clang loop unroll(disable)
    for (idx i = 0; i < m; i += H)
      for (int r = 0; r < H; r += L) store<L>(copy + i * k + q * H + r, load<L>(&l(i + r + 1, q + 1)));
  idx j = 1;
  const auto columns = [&]<int N>() {
    for (; j + N - 1 <= n; j += N)
      for (idx i = 0; i < m; i += H) {
        prefetch<H, N>(c.from(i + 1, j), N);
        Tile<H, N> t{};
        multiply(t, k, copy + i * k, H, &u(1, j), 1, u.ld);
        write(t, H, N, c.from(i + 1, j), [](auto old, auto sum) { return old - sum; });
      }
  };
  columns.template operator()<tile_columns>();
  if constexpr (tile_columns > 4) columns.template operator()<4>();
  columns.template operator()<1>();
}

// C -= L U. Unlike the general product it goes a long way down each column before it takes the next one. A
// processor that sees steps across the columns fetches on into the neighbouring panels, and takes them from
// the threads at work there: that cost eight threads a third of their speed at order 1000.
void subtract(idx m, idx n, idx k, CMat l, CMat u, DMat c) {
  constexpr idx small = tile_rows * thin_panel, large = 32768;  // 256 KB stay in the second cache
  alignas(64) double frame[small];
  const Scratch<double> area(m * k > small ? min(m * k, large) : 0);
  double* const copy = area ? area.get() : frame;
  const idx most = (area ? large : small) / k;
  idx i = 0;
  const auto rows = [&]<int H>() {
    for (idx height; (height = round_down(min(m - i, most), H)) > 0; i += height)
      subtract_rows<H>(height, n, k, l.from(i + 1, 1), u, c.from(i + 1, 1), copy);
  };
  rows.template operator()<tile_rows>();
  if constexpr (W >= 8) rows.template operator()<8>();
  if constexpr (W >= 4) rows.template operator()<4>();
  rows.template operator()<2>();
  rows.template operator()<1>();
}

// B := inv(L) B for a unit lower triangle of order panel_unit.
INLINE void solve(idx n, CMat l, DMat b) {
  for (idx j = 1; j <= n; ++j) {
    double x[panel_unit];
#pragma clang loop unroll(full)
    for (int i = 0; i < panel_unit; ++i) {
      x[i] = b(i + 1, j);
#pragma clang loop unroll(full)
      for (int q = 0; q < i; ++q) x[i] = madd(-l(i + 1, q + 1), x[q], x[i]);
    }
    for (int i = 1; i < panel_unit; ++i) b(i + 1, j) = x[i];
  }
}

void lu_update(idx m, idx n, idx k, CMat l, DMat b) {
  for (idx done = 0; done < k; done += panel_unit) {
    const idx top = done + 1;
    if (done > 0) subtract(panel_unit, n, done, l.from(top, 1), b, b.from(top, 1));
    solve(n, l.from(top, top), b.from(top, 1));
  }
  subtract(m - k, n, k, l.from(k + 1, 1), b, b.from(k + 1, 1));
}

}  // namespace

constinit const lapack::ps::Lu lapack::ps::SET::lu{.lu_leaf = ::lu_leaf, .lu_update = ::lu_update};
