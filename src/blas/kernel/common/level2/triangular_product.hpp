// x := op(A) x with a triangular A. The columns go in the direction that leaves each element of x as it was
// until its last product is formed.
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"

namespace {

template <class M>
INLINE double times_diagonal(Diag diag, M a, idx j, double x) {
  return diag == Unit ? x : a(j, j) * x;
}

// op(A) x of the four columns from j on, as far as their own triangle goes.
template <Op trans, class M>
INLINE void multiply_corner(const GroupTurns& turns, Diag diag, M a, idx j, const double (&x)[4],
                            double (&result)[4]) {
  UNROLLED for (int r = 0; r < 4; ++r) {
    result[r] = nothing;
    each_turn(turns.of[r], [&](int c) {
      const double element = c == r && diag == Unit ? 1
                             : trans == NoTrans     ? a(j + r, j + c)
                                                    : a(j + c, j + r);
      result[r] = madd(element, x[c], result[r]);
    });
  }
}

// Full storage: every result takes its products by their distance from the diagonal, as far as it can.
template <Uplo uplo, Op trans>
struct FullProduct {
  using Update = Level2Facts::FourColumns;
  static constexpr bool singles_first = trans == NoTrans;
  static constexpr int column(int k) { return uplo == Upper ? k : 3 - k; }  // the k-th for the rows beside
  static constexpr int aligned = uplo == Upper ? 0 : 3;                     // the one that their sums follow
  static constexpr const GroupTurns& corner(bool, Diag) {
    return (uplo == Upper) == (trans == NoTrans) ? from_the_diagonal_on : from_the_diagonal_back;
  }
};
// Packed storage goes by ascending columns, with exceptions in the upper triangle.
template <Uplo uplo, Op trans>
struct PackedProduct {
  using Update = Level2Facts::PackedFour;
  static constexpr bool singles_first = false;
  static constexpr int column(int k) { return k; }
  static constexpr int aligned = 3;
  static constexpr GroupTurns corner(bool strided, Diag diag) {
    if (uplo == Lower) return trans == NoTrans ? up_to_the_diagonal : from_the_diagonal_on;
    if (strided && Level2Facts::strided_tpmv_differs) {
      if (trans == NoTrans) return from_the_diagonal_on;
      return diag == NonUnit ? up_to_the_diagonal : GroupTurns{"0", "01", "021", "0312"};
    }
    if (trans == NoTrans) return {"1230", "123", "23", "3"};
    return diag == NonUnit ? GroupTurns{"0", "10", "120", "1230"} : GroupTurns{"0", "10", "210", "3120"};
  }
};

template <class How, Uplo uplo, Op trans, class Sums, class M, class X>
INLINE void multiply_group(Sums sums, Diag diag, idx n, M a, X x, idx j) {
  static constexpr GroupTurns stored = How::corner(strided<X>, NonUnit), unit = How::corner(strided<X>, Unit);
  const Rows others = beside(uplo, n, {j, j + 3});
  const idx next = next_group<4>(uplo, n, a, j, (uplo == Upper) == (trans == NoTrans) ? j + 4 : j - 4);
  const double old[]{x(j), x(j + 1), x(j + 2), x(j + 3)};
  double now[4];
  if (diag == Unit) multiply_corner<trans>(unit, Unit, a, j, old, now);
  else multiply_corner<trans>(stored, NonUnit, a, j, old, now);

  Contiguous column[4];
  if constexpr (trans == NoTrans) {
    // A strided x has no blocks of rows.
    const idx lead = strided<X> ? others.count() : sums.lead(&x(others.from));
    each_stretch<typename How::Update>(others, lead, [&]<class Form>(Form, Rows rows) INLINED {
      double t[4];
      for (int k = 0; k < 4; ++k)
        column[k] = down(a, rows.from, j + How::column(k)), t[k] = old[How::column(k)];
      add_columns<Form>(rows.count(), column, t, x.from(rows.from), next);
    });
  } else {
    for (int k = 0; k < 4; ++k) column[k] = down(a, others.from, j + k);
    sum_columns<typename Sums::Group>(others.count(), column, x.from(others.from), now,
                                      sums.lead(column[How::aligned].p, others.count()), next);
  }
  for (int r = 0; r < 4; ++r) x(j + r) = now[r];
}
// A column left over from the groups; when it makes a sum, that has at most two terms beside the diagonal.
template <Uplo uplo, Op trans, class Sums, class M, class X>
INLINE void multiply_column(Diag diag, idx n, M a, X x, idx j) {
  const Rows rows = beside(uplo, n, {j, j});
  double now = times_diagonal(diag, a, j, x(j));
  if (trans == NoTrans) add_columns<Chain>(rows.count(), {down(a, rows.from, j)}, {x(j)}, x.from(rows.from));
  else
    now = ordered_sum<typename Sums::Sequential>(rows.count(), down(a, rows.from, j), x.from(rows.from), now);
  x(j) = now;
}
template <template <Uplo, Op> class Storage, Op trans, Uplo uplo, class Sums, class M, class X>
void multiply_in_fours(Triangle<uplo>, Sums sums, Diag diag, idx n, M a, X x) {
  using How = Storage<uplo, trans>;
  in_fours<(uplo == Upper) != (trans == NoTrans), How::singles_first>(n, [&]<int K>(Width<K>, idx j) {
    if constexpr (K == 4) multiply_group<How, uplo, trans>(sums, diag, n, a, x, j);
    else multiply_column<uplo, trans, Sums>(diag, n, a, x, j);
  });
}

void dtpmv(Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x) {
  const auto sums = in_force(Level2Facts::tpmv);
  const Packed<const double> a{ap, n, uplo};
  with_case(uplo, x.first(n), [&](auto triangle, auto x) {
    if (trans == NoTrans) multiply_in_fours<PackedProduct, NoTrans>(triangle, sums, diag, n, a, x);
    else multiply_in_fours<PackedProduct, Trans>(triangle, sums, diag, n, a, x);
  });
}

// x := A' x for a full triangle and a strided x: each column is a sum of its own.
template <class Sums>
void multiply_singly(Uplo uplo, Sums sums, Diag diag, idx n, CMat a, DVec x) {
  for (idx done = 0; done < n; ++done) {
    const idx j = uplo == Upper ? n - done : done + 1;
    const Rows rows = beside(uplo, n, {j, j});
    const auto column = down(a, rows.from, j);
    x(j) = sums.single(rows.count(), column, x.from(rows.from), times_diagonal(diag, a, j, x(j)), column.p);
  }
}
// A full triangle as one block.
template <bool twin>
INLINE void trmv_in(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  const auto sums = in_force<twin>(Level2Facts::trmv);
  with_case(uplo, x.first(n), [&]<class X>(auto triangle, X x) {
    if (trans == NoTrans) multiply_in_fours<FullProduct, NoTrans>(triangle, sums, diag, n, a, x);
    else if constexpr (strided<X>) multiply_singly(uplo, sums, diag, n, a, x);
    else multiply_in_fours<FullProduct, Trans>(triangle, sums, diag, n, a, x);
  });
}

// Diagonal blocks of 64 and the rectangles beside them, which read their x from `old`: x itself or a copy.
INLINE void multiply_in_blocks(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x, CVec old) {
  each_block<64>(n, (uplo == Upper) != (trans == NoTrans), [&](Rows block) {
    const Rows others = beside(uplo, n, block);
    const auto add_rectangle = [&](Rows factors, Rows results) {
      if (others.count() == 0) return;
      xdgemv(trans, others.count(), block.count(), 1, a.from(others.from, block.from), section(old, factors),
             1, section(x, results));
    };
    if (trans == NoTrans) add_rectangle(block, others);
    trmv_in<false>(uplo, trans, diag, block.count(), a.from(block.from, block.from), section(x, block));
    if (trans == Trans) add_rectangle(others, block);
  });
}
void xdtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  multiply_in_blocks(uplo, trans, diag, n, a, x.first(n), x.first(n));
}

// The k results in x need their own triangle and the rectangle beside it: `a` holds both, w the len old
// elements of x that they multiply.
void xdtrmv_in_thread(Uplo uplo, Op trans, Diag diag, idx len, CMat a, DVec x, idx k, const double* w) {
  const idx rest = len - k;
  const bool triangle_first = (uplo == Upper) == (trans == NoTrans);
  const auto from = [&](idx i) { return trans == NoTrans ? a.from(1, i) : a.from(i, 1); };
  const idx triangle = triangle_first ? 1 : rest + 1, rectangle = triangle_first ? k + 1 : 1;
  multiply_in_blocks(uplo, trans, diag, k, from(triangle), x.first(k), {w + triangle - 1});
  xdgemv(trans, trans == NoTrans ? k : rest, trans == NoTrans ? rest : k, 1, from(rectangle),
         {w + rectangle - 1}, 1, x);
}

// x := A x for a band. A contiguous x takes the columns in pairs, but for those that the last row clips. The
// rows that a pair shares take its left column first, though a lower band comes to the right one first.
template <Uplo uplo, class X>
void multiply_band(Triangle<uplo>, Diag diag, idx n, idx k, CMat a, X x) {
  constexpr idx step = uplo == Upper ? 1 : -1;
  const idx alone = strided<X> ? n : uplo == Upper ? 0 : min(n, k);
  for (idx j = uplo == Upper ? 1 : n, done = 0; done < n; j += step, ++done) {
    if constexpr (!strided<X>)
      for (; done >= alone && done + 1 < n; j += 2 * step, done += 2) {
        const idx i = j + step, left = min(i, j), row = j - step * k;  // the row that only column j reaches
        const double first = x(j), second = x(i), own = times_diagonal(diag, a, j, first);
        add_band_columns(beside(uplo, n, k, {left, left + 1}), a, {left, left + 1}, {x(left), x(left + 1)},
                         x);
        if (k > 0 && row >= 1) x(row) = madd(first, a(row, j), x(row));
        x(j) = k > 0 ? madd(second, a(j, i), own) : own;
        x(i) = times_diagonal(diag, a, i, second);
      }
    if (done == n) break;
    add_band_columns(beside(uplo, n, k, {j, j}), a, {j}, {x(j)}, x);
    x(j) = times_diagonal(diag, a, j, x(j));
  }
}
// x := A' x for a band. A contiguous x takes the whole columns in pairs, each sum from its own first row.
template <Uplo uplo, class Sums, class X>
void multiply_transposed_band(Triangle<uplo>, Sums sums, Diag diag, idx n, idx k, CMat a, X x) {
  constexpr idx step = uplo == Upper ? -1 : 1;
  const auto start = [&](idx j) { return times_diagonal(diag, a, j, x(j)); };
  idx j = uplo == Upper ? n : 1, done = 0;
  if constexpr (!strided<X>) {
    const Alignment line{sums.bytes == 0 ? 0 : 64, sums.least};
    for (; done + 1 < n - k; done += 2, j += 2 * step) {
      const idx i = j + step, from = uplo == Upper ? j - k : j + 1, then = from + step;
      const idx lead = line.lead(&x(then), k);
      const double now = ordered_sum<typename Sums::First>(k, down(a, from, j), x.from(from), start(j), lead);
      x(i) = ordered_sum<typename Sums::Second>(k, down(a, then, i), x.from(then), start(i), lead);
      x(j) = now;
    }
  }
  for (; done < n; ++done, j += step) {
    const Rows rows = beside(uplo, n, k, {j, j});
    if constexpr (strided<X> && uplo == Upper)
      x(j) = sums.single(rows.count(), up(a, rows.to, j), upwards(x, rows.to), start(j));
    else
      x(j) = sums.single(rows.count(), down(a, rows.from, j), x.from(rows.from), start(j), &a(rows.from, j));
  }
}
template <bool twin>
void tbmv(Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x) {
  if (n < 1) return;
  a = band(a, uplo == Upper ? k : 0);
  with_case(uplo, x.first(n), [&](auto triangle, auto x) {
    if (trans == NoTrans) multiply_band(triangle, diag, n, k, a, x);
    else multiply_transposed_band(triangle, in_force<twin>(Level2Facts::tbmv), diag, n, k, a, x);
  });
}
constexpr auto dtbmv = tbmv<false>;

}  // namespace
