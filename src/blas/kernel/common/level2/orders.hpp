// The orders in which the kernels of triangular, symmetric and band matrices add.
#pragma once

#include "blas/kernel/common/level2/sweep.hpp"
#include "blas/kernel/common/reduction.hpp"

namespace {

// The whole vectors of a sum begin at the next multiple of `bytes` of an operand that the kernel names. They
// begin at its first term when bytes is 0 or it has fewer than `least` terms.
struct Alignment {
  int bytes = 0;
  idx least = 0;

  INLINE idx lead(const double* p, idx terms) const { return terms < least ? 0 : lead_to(p, bytes); }
  INLINE Alignment always() const { return {bytes}; }
};
// With a reproducibility mode set no result may follow an address.
INLINE Alignment in_force(Alignment at) { return at.bytes != 0 && !reproducible() ? at : Alignment{}; }

// The last column first.
struct Backwards {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    for (int k = K - 1; k >= 0; --k) y = madd(a[k], t[k], y);
    return y;
  }
};
// Two chains for four products: one goes on from y, the other stands alone until the end.
struct Paired {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (K != 4) return Chain::add(y, a, t);
    else return madd(a[0], t[0], madd(a[2], t[2], y)) + madd(a[1], t[1], a[3] * t[3]);
  }
};
// Whole vectors add their products in one way, single rows in another; B rows make a block of vectors.
template <class Vectors, class Rows, idx B = Set::lanes>
struct Split {
  static constexpr idx block = B;
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (sizeof(T) >= sizeof(V<Set::lanes>)) return Vectors::add(y, a, t);
    else return Rows::add(y, a, t);
  }
};
// f(Width<w>{}, i) for all rows, by such blocks where Update has them; the first `lead` rows go singly then.
template <class Update, class F>
INLINE void each_row(idx rows, idx lead, F f) {
  if constexpr (requires { Update::block; }) {
    idx i = 1;
    const idx whole = rows < lead + Update::block ? 0 : lead + round_down(rows - lead, Update::block);
    for (; whole > 0 && i <= lead; ++i) f(Width<1>{}, i);
    for (; i <= whole; i += Set::lanes) f(Width<Set::lanes>{}, i);
    for (; i <= rows; ++i) f(Width<1>{}, i);
  } else {
    each<8>(rows, f);
  }
}
// add_columns() that heeds them.
template <class Update, int K, class A, class Y>
INLINE void add_in_blocks(idx rows, const A (&a)[K], const double (&t)[K], Y y, idx lead, idx next) {
  each_row<Update>(rows, lead, [&]<int W>(Width<W>, idx i) {
    if (W > 1 && i % 8 < W) fetch_ahead(i, rows, a, next);
    update_rows<Update, W>(i, a, t, y);
  });
}
// Each of K columns gains its multiples of the same P vectors.
template <class Update, int K, int P, class X>
INLINE void update_columns(idx rows, const X (&x)[P], const double (&t)[K][P], const Run<double> (&column)[K],
                           idx lead, idx next) {
  each_row<Update>(rows, lead, [&]<int W>(Width<W>, idx i) {
    if (W > 1 && i % 8 < W) fetch_ahead(i, rows, column, next);
    V<W> xi[P], factor[P];
    for (int p = 0; p < P; ++p) xi[p] = load<W>(x[p], i);
    for (int k = 0; k < K; ++k) {
      for (int p = 0; p < P; ++p) factor[p] = splat<W>(t[k][p]);
      store<W>(column[k], i, Update::add(load<W>(column[k], i), xi, factor));
    }
  });
}

constexpr int L = Set::lanes;
using GroupSum = Order<L, 1, L>;       // columns that share a pass, each with one vector
using HalfSum = Order<L, 2, 4 * L>;    // a symmetric column of its own
using SingleSum = Order<L, 4, 4 * L>;  // any other column of its own
using SecondSum = Order<L, 1, 4 * L>;  // the second of two columns; the first goes by halves
using PairSums = Orders<HalfSum, SecondSum>;

// What most sets do.
struct CommonOrders {
  // Where the sums of each routine begin their vectors.
  static constexpr Alignment symv, spmv, sbmv, syr2, trmv, tpmv, tpsv, trsv, tbsv, tbmv, gbmv;

  using Sequential = Order<1, 1, 1>;
  using Alternating = Order<2, 1, 2>;
  using Group = GroupSum;
  using Half = HalfSum;
  // Two columns of a transposed band or solve.
  using First = HalfSum;
  using Second = SecondSum;
  // One such column alone. `aligned` is the first element of the operand that decides.
  template <int Sign = 1, class A, class X>
  INLINE static double single(idx n, A a, X x, double start, Alignment at = {},
                              const double* aligned = nullptr) {
    return ordered_sum<SingleSum, Sign>(n, a, x, start, at.lead(aligned, n));
  }

  using FourRows = Chain;                     // a row beside four columns
  using PackedRows = Split<Chain, SumFirst>;  // a row beside two packed columns of a symmetric matrix
  using SharedRank2 = SumFirst;               // an element that a rank-2 update reaches with its neighbour's
  using StridedRank2 = SumFirst;

  // What ties the two unknowns of a band to each other, and a pair to its outermost row, rounds once.
  static constexpr bool fuses_band_links = Set::fused;
  // A strided packed solve takes the unknowns of a group in another order than a contiguous one.
  static constexpr bool tpsv_strided_order = true;
  // The last diagonal element of a lower triangle after a rank-2 update.
  INLINE static double last_rank2(double a, double alpha, double x, double y) {
    return a + 2 * x * y * alpha;
  }
};

}  // namespace
