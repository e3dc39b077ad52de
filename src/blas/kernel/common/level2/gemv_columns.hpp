// y += A (alpha x), column after column, and what the products of all kernel sets need.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"
#include "blas/kernel/common/reduction.hpp"

namespace {

// For fetch_ahead: from the end of a column to its successor in the next group of K. 0 when the matrix fits
// into a second-level cache of 1 MB. A few long columns are taken for a part of a larger triangle.
template <int K>
INLINE idx next_column(idx m, idx n, idx ld) {
  return m * max(n, m / 2) > 1 << 17 ? K * ld - m : 0;
}

template <int Rows, class T, int K>
INLINE void fetch_lines(idx i, idx m, const Run<T> (&column)[K], idx next) {
  for (int line = 0; line + 8 <= Rows; line += 8) fetch_ahead(i + line, m, column, next);
}
// The rows of one step. Four cache lines a column come faster from memory than one, by a twentieth; with two
// lanes a vector they are slower.
constexpr int step_rows = Set::lanes > 2 ? 32 : 8;

// The empty asm hides where the columns lie. Else clang prepares a pointer of its own for every column in
// every loop over the rows, which takes longer than a small product.
template <class T, int K>
INLINE void columns(Mat<T> a, idx j, Run<T> (&column)[K]) {
  for (int k = 0; k < K; ++k) {
    T* first = &a(1, j + k);
    asm("" : "+r"(first));
    column[k] = {first};
  }
}

// The columns from j on, K at a time; returns the next one. Update tells how a row takes its K products.
// Where that differs for the rows behind the last multiple of Block, Rest tells it for them.
template <int K, class Update, int Block = 1, class Rest = Update>
INLINE idx add_groups(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  const idx whole = round_down(m, Block), next = next_column<K>(m, n, a.ld);
  for (; j + K <= n + 1; j += K) {
    Run<const double> column[K];
    double t[K];
    columns(a, j, column);
    for (int k = 0; k < K; ++k) t[k] = alpha * x(j + k);
    const bool alike = a.ld % min(Set::lanes, 4) == 0;  // else no row aligns all columns
    each_aligned<step_rows>(whole, alike ? column[0].p : y.p, [&]<int W>(Width<W>, idx i) {
      fetch_lines<W>(i, m, column, next);
      constexpr int w = min(W, Set::lanes);
#pragma clang loop unroll(full)
      for (int r = 0; r < W; r += w) update_rows<Update, w>(i + r, column, t, y);
    });
    each_left<Block>(m, [&]<int W>(Width<W>, idx i) { update_rows<Rest, W>(i, column, t, y); }, whole + 1);
  }
  return j;
}
// Every row takes the columns in their order, so the bits do not depend on the groups.
template <class Update = Chained<false>>
INLINE void add_in_turn(idx m, idx j, idx n, double alpha, CMat a, CVec x, Run<double> y) {
  j = add_groups<8, Update>(m, j, n, alpha, a, x, y);
  j = add_groups<4, Update>(m, j, n, alpha, a, x, y);
  j = add_groups<2, Update>(m, j, n, alpha, a, x, y);
  add_groups<1, Update>(m, j, n, alpha, a, x, y);
}

// A part of a strided vector, kept together while the kernels work on it.
template <int N>
struct Piece {
  alignas(64) double p[N];

  INLINE Contiguous read(CVec v, idx n) {
    for (idx i = 1; i <= n; ++i) p[i - 1] = v(i);
    return {p};
  }
  INLINE void write(DVec v, idx n) const {
    for (idx i = 1; i <= n; ++i) v(i) = p[i - 1];
  }
};

// f(first, count, run) for the m elements of v: all at once in place if `whole`, else Rows at a time through
// a Piece. What f does to a vector that is not constant is written back.
template <int Rows, class T, class F>
INLINE void in_pieces(idx m, Vec<T> v, bool whole, F f) {
  // Inlined, all that f prepares would be drawn in front of the loop: 8 ns, as much as a small product takes.
  const auto call = [&f](idx first, idx count, Run<T> run)
                        __attribute__((noinline)) { f(first, count, run); };
  if (whole) return call(1, m, {v.p});
  Piece<Rows> piece;
  for (idx first = 1; first <= m; first += Rows) {
    const idx count = min<idx>(Rows, m - first + 1);
    piece.read(v.from(first), count);
    call(first, count, {piece.p});
    if constexpr (!std::is_const_v<T>) piece.write(v.from(first), count);
  }
}
constexpr int piece_rows = 1000;

INLINE void gemv_by_columns(idx m, idx n, double alpha, CMat a, CVec x, DVec y) {
  in_pieces<piece_rows>(m, y, y.inc == 1, [&](idx first, idx rows, Run<double> run) {
    add_in_turn(rows, 1, n, alpha, a.from(first, 1), x, run);
  });
}

}  // namespace
