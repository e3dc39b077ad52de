// op(A) x = b with a triangular A; x holds b on entry. Without transposition each unknown, once found, leaves
// the rows still open. With it each unknown is a sum over those found before.
#pragma once

#include "blas/drivers.hpp"
#include "blas/kernel/common/level2/triangle.hpp"

namespace {

// A true division: a reciprocal would round twice, and overflow for a denormal diagonal.
template <class M>
INLINE double over_diagonal(Diag diag, M a, idx j, double x) {
  return diag == Unit ? x : x / a(j, j);
}

constexpr GroupTurns from_the_last{"321", "32", "3", ""};

// Full storage: every row loses the unknowns in the order in which they were found.
template <Uplo uplo, Op>
struct FullSolve {
  static constexpr int column(int k) { return uplo == Upper ? 3 - k : k; }  // the k-th for the rows beside
  static constexpr GroupTurns corner(bool) { return uplo == Upper ? from_the_last : before_the_diagonal; }
};
template <Uplo uplo, Op trans>
struct PackedSolve {
  static constexpr int column(int k) { return k; }
  static constexpr GroupTurns corner(bool strided) {
    if (trans == Trans) return uplo == Upper ? before_the_diagonal : from_the_last;
    if (uplo == Lower) return {"", "0", "10", "210"};
    return strided && Level2Facts::strided_tpsv_differs ? GroupTurns{"213", "23", "3", ""} : from_the_last;
  }
};

// Takes the unknowns beside the K from j on out of their `value`s: from the first row on in the upper
// triangle, from the last row back in the lower one.
template <Uplo uplo, class O, int K, class M, class X>
INLINE void subtract_known(Alignment at, idx n, M a, X x, idx j, double (&value)[K]) {
  const idx known = beside(uplo, n, {j, j + K - 1}).count();
  if constexpr (uplo == Upper) {
    Contiguous column[K];
    for (int k = 0; k < K; ++k) column[k] = down(a, 1, j + k);
    sum_columns<O, -1>(known, column, x, value, at.lead(column[K - 1].p),
                       next_group<K>(uplo, n, a, j, j + K));
  } else {
    Back<const double> column[K];
    for (int k = 0; k < K; ++k) column[k] = up(a, n, j + k);
    const bool far = next_group<K>(uplo, n, a, j, j - K) != 0;
    sum_columns<O, -1>(known, column, upwards(x, n), value, 0, far ? &a(n, j) - &a(n, j - K) - known : 0);
  }
}

// K unknowns from j on: a group of four, or one left over.
template <class How, Uplo uplo, Op trans, int K, class Sums, class M, class X>
INLINE void solve_group(Sums sums, Diag diag, idx n, M a, X x, idx j) {
  constexpr bool backwards = (uplo == Upper) == (trans == NoTrans);
  static constexpr GroupTurns corner = K == 4 ? How::corner(strided<X>) : GroupTurns{};
  double value[K];
  for (int k = 0; k < K; ++k) value[k] = x(j + k);
  if constexpr (trans == Trans) {
    using O = std::conditional_t<K == 4, typename Sums::Group, typename Sums::Sequential>;
    subtract_known<uplo, O>(sums, n, a, x, j, value);
  }
  UNROLLED for (int step = 0; step < K; ++step) {
    const int r = backwards ? K - 1 - step : step;
    each_turn(corner.of[r], [&](int c) {
      value[r] = madd(-value[c], trans == NoTrans ? a(j + r, j + c) : a(j + c, j + r), value[r]);
    });
    value[r] = over_diagonal(diag, a, j + r, value[r]);
  }
  for (int k = 0; k < K; ++k) x(j + k) = value[k];
  if constexpr (trans == NoTrans) {
    const Rows open = beside(uplo, n, {j, j + K - 1});
    Contiguous column[K];
    double t[K];
    for (int k = 0; k < K; ++k) {
      const int c = K == 4 ? How::column(k) : 0;
      column[k] = down(a, open.from, j + c), t[k] = -value[c];
    }
    add_columns<Chain>(open.count(), column, t, x.from(open.from),
                       next_group<K>(uplo, n, a, j, backwards ? j - K : j + K));
  }
}
// The columns left over are the shortest.
template <template <Uplo, Op> class Storage, Op trans, Uplo uplo, class Sums, class M, class X>
void solve_in_fours(Triangle<uplo>, Sums sums, Diag diag, idx n, M a, X x) {
  in_fours<(uplo == Upper) == (trans == NoTrans), trans == Trans>(n, [&]<int K>(Width<K>, idx j) {
    solve_group<Storage<uplo, trans>, uplo, trans, K>(sums, diag, n, a, x, j);
  });
}
void dtpsv(Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x) {
  const auto sums = in_force(Level2Facts::tpsv);
  const Packed<const double> a{ap, n, uplo};
  with_case(uplo, x.first(n), [&](auto triangle, auto x) {
    if (trans == NoTrans) solve_in_fours<PackedSolve, NoTrans>(triangle, sums, diag, n, a, x);
    else solve_in_fours<PackedSolve, Trans>(triangle, sums, diag, n, a, x);
  });
}

// A' x = b for a band of k diagonals, or for a full triangle as a band of n. A strided x is found singly. A
// contiguous one is found in pairs, but for a band's clipped columns and one left over at the end.
template <Uplo uplo, class Sums, class X>
void solve_transposed(Triangle<uplo>, Sums sums, Diag diag, idx n, idx k, bool is_band, CMat a, X x) {
  constexpr idx step = uplo == Upper ? 1 : -1;
  const idx alone = strided<X> ? n : is_band ? min(n, k) : 0;
  const auto without = [&](double value, double known, double element) {
    if (is_band && !Level2Facts::fuses_band_links) return value - known * element;
    return madd(-known, element, value);
  };
  for (idx j = uplo == Upper ? 1 : n, done = 0; done < n; j += step, ++done) {
    if constexpr (!strided<X>)
      for (; done >= alone && done + 1 < n; j += 2 * step, done += 2) {
        const idx i = j + step, left = min(i, j), row = j - step * k;  // in a band only column j reaches it
        const Rows both = beside(uplo, n, k, {left, left + 1});
        const bool outermost = is_band && k > 0;
        double s[]{x(j), x(i)};
        if constexpr (uplo == Upper) {
          const Contiguous columns[]{down(a, both.from, j), down(a, both.from, i)};
          sum_columns<BothSums<Sums>, -1>(both.count(), columns, x.from(both.from), s,
                                          sums.lead(columns[1].p, both.count()));
          if (outermost) s[0] = without(s[0], x(row), a(row, j));
        } else {
          if (outermost) s[0] = without(s[0], x(row), a(row, j));
          sum_columns<BothSums<Sums>, -1>(both.count(), {up(a, both.to, j), up(a, both.to, i)},
                                          upwards(x, both.to), s);
        }
        const double first = over_diagonal(diag, a, j, s[0]);
        x(i) = over_diagonal(diag, a, i, k > 0 ? without(s[1], first, a(j, i)) : s[1]);
        x(j) = first;
      }
    if (done == n) break;
    const Rows rows = beside(uplo, n, k, {j, j});
    double value;
    if (uplo == Lower && (strided<X> || (!is_band && Level2Facts::lone_unknown_sums_upwards))) {
      value = sums.template single<-1>(rows.count(), up(a, rows.to, j), upwards(x, rows.to), x(j));
    } else {
      const double* aligned = strided<X> ? &a(rows.from, j) : &x(rows.from);
      value = sums.template single<-1>(rows.count(), down(a, rows.from, j), x.from(rows.from), x(j), aligned);
    }
    x(j) = over_diagonal(diag, a, j, value);
  }
}

// A full triangle as one block; x stands at its element 1.
INLINE void solve_block(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  const auto sums = in_force(Level2Facts::trsv);
  with_case(uplo, x, [&](auto triangle, auto x) {
    if (trans == NoTrans) solve_in_fours<FullSolve, NoTrans>(triangle, sums, diag, n, a, x);
    else solve_transposed(triangle, sums, diag, n, n, false, a, x);
  });
}
// The same under a name for each case. Most take x by its element 1, not by its lowest address.
template <Uplo uplo, Op trans, Diag diag>
void trsv_in(idx n, CMat a, DVec x) {
  const bool lowest = Level2Facts::blocks_take_lowest_address || (uplo == Upper && trans == Trans);
  solve_block(uplo, trans, diag, n, a, lowest ? x.first(n) : x);
}
// Diagonal blocks of 32. The rectangles beside them hold nearly all the work, and may be shared by threads.
void xdtrsv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  x = x.first(n);
  each_block<32>(n, (uplo == Upper) == (trans == NoTrans), [&](Rows block) {
    const Rows others = beside(uplo, n, block);
    const auto subtract_rectangle = [&](Rows known, Rows open) {
      if (others.count() == 0) return;
      blas::dgemv(trans, others.count(), block.count(), -1, a.from(others.from, block.from),
                  section(x, known), 1, section(x, open));
    };
    if (trans == Trans) subtract_rectangle(others, block);
    solve_block(uplo, trans, diag, block.count(), a.from(block.from, block.from), x.from(block.from));
    if (trans == NoTrans) subtract_rectangle(block, others);
  });
}

// A x = b for a band, two unknowns at a time. Every row loses them in the order in which they were found.
template <Uplo uplo, class X>
void solve_band(Triangle<uplo>, Diag diag, idx n, idx k, CMat a, X x) {
  constexpr idx step = uplo == Upper ? -1 : 1;
  idx j = uplo == Upper ? n : 1;
  for (idx done = 0; done + 1 < n; done += 2, j += 2 * step) {
    const idx i = j + step, left = min(i, j), row = i + step * k;  // the row that only column i reaches
    const double first = over_diagonal(diag, a, j, x(j));
    const double second = over_diagonal(diag, a, i, k > 0 ? madd(-first, a(i, j), x(i)) : x(i));
    x(j) = first, x(i) = second;
    add_band_columns(beside(uplo, n, k, {left, left + 1}), a, {j, i}, {-first, -second}, x);
    if (k > 0 && row >= 1 && row <= n) x(row) = madd(-second, a(row, i), x(row));
  }
  if (n % 2 == 1) x(j) = over_diagonal(diag, a, j, x(j));
}
template <bool twin>
void tbsv(Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x) {
  if (n < 1) return;
  a = band(a, uplo == Upper ? k : 0);
  with_case(uplo, x.first(n), [&](auto triangle, auto x) {
    if (trans == NoTrans) solve_band(triangle, diag, n, k, a, x);
    else solve_transposed(triangle, in_force<twin>(Level2Facts::tbsv), diag, n, k, true, a, x);
  });
}
constexpr auto dtbsv = tbsv<false>;

}  // namespace
