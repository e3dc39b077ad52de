// op(A) x = b with a triangular A; x holds b on entry.
#pragma once

#include "blas/drivers.hpp"
#include "blas/kernel/common/level2/sweep.hpp"
#include "blas/kernel/common/level2/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// Which of a group's solved unknowns comes k-th out of unknown r, and which column k-th out of the rows
// beside the group: in the order of solving, or as packed systems do it.
struct InTurn {
  template <class C>
  static constexpr int term(C, bool, int, int k) {
    return column(C{}, k);
  }
  template <class C>
  static constexpr int column(C, int k) {
    return C::uplo == Upper ? 3 - k : k;
  }
};
struct PackedInTurn {
  template <class C>
  static constexpr int term(C, bool contiguous, int r, int k) {
    if (C::uplo == Upper && C::trans == Trans) return k;
    if (C::uplo == Upper && !contiguous && Level2Facts::tpsv_strided_order)
      return r == 0 && k < 2 ? 2 - k : r + 1 + k;
    return (C::uplo == Upper) == (C::trans == NoTrans) ? 3 - k : r - 1 - k;
  }
  template <class C>
  static constexpr int column(C, int k) {
    return k;
  }
};

// K unknowns, from j on.
template <class How, int K, class C, class M, class X>
INLINE void solve_group(C c, Diag diag, idx n, M a, X x, idx j, Alignment at) {
  constexpr bool upper = C::uplo == Upper, plain = C::trans == NoTrans;
  const Rows others = beside(C::uplo, n, {j, j + K - 1});
  const idx next = next_group<K>(C::uplo, n, a, j, upper == plain ? j - K : j + K);
  Run<const double> column[K];
  double value[K];
  for (int k = 0; k < K; ++k) {
    value[k] = x(j + k);
    column[k] = down(a, others.from, j + (K == 1 || !plain ? k : How::column(c, k)));
  }
  if constexpr (!plain && upper) {
    sum_columns<Level2Facts::Group, -1>(others.count(), column, x.from(1), value,
                                        at.lead(column[K - 1].p, others.count()), next);
  } else if constexpr (!plain) {
    Back<const double> last[K];
    for (int k = 0; k < K; ++k) last[k] = up(a, n, j + k);
    const idx above = next == 0 ? 0 : &a(n, j) - &a(n, j - K) - others.count();
    sum_columns<Level2Facts::Group, -1>(others.count(), last, upwards(x, n), value, 0, above);
  }
#pragma clang loop unroll(full)
  for (int step = 0; step < K; ++step) {
    const int r = upper == plain ? K - 1 - step : step;
#pragma clang loop unroll(full)
    for (int k = 0; k < step; ++k) {
      const int s = How::term(c, __is_same(X, Run<double>), r, k);
      value[r] = madd(-value[s], plain ? a(j + r, j + s) : a(j + s, j + r), value[r]);
    }
    if (diag == NonUnit) value[r] /= a(j + r, j + r);
    x(j + r) = value[r];
  }
  if constexpr (plain) {
    double t[K];
    for (int k = 0; k < K; ++k) t[k] = -value[K == 1 ? 0 : How::column(c, k)];
    add_columns<Chain>(others.count(), column, t, x.from(others.from), next);
  }
}
template <class How, class C, class M, class X>
INLINE void solve_in_fours(C c, Diag diag, idx n, M a, X x, Alignment at) {
  constexpr bool upwards = (C::uplo == Upper) == (C::trans == NoTrans);
  in_fours(n, upwards, C::trans == Trans,
           [&]<int K>(Width<K>, idx j) { solve_group<How, K>(c, diag, n, a, x, j, at); });
}
void dtpsv(Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x) {
  with_case(uplo, trans, [&](auto c) {
    with_walk(x.first(n), [&](auto x) {
      solve_in_fours<PackedInTurn>(c, diag, n, Packed<const double>{ap, n, uplo}, x,
                                   in_force(Level2Facts::tpsv));
    });
  });
}

// A' x = b. The first `alone` columns are solved singly, as are all of a strided x, the others in pairs.
template <class X>
void solve_rows(Uplo uplo, Diag diag, idx n, idx k, idx alone, CMat a, X x, Alignment at) {
  constexpr bool strided = !__is_same(X, Run<double>);
  const bool upper = uplo == Upper;
  const idx step = upper ? 1 : -1;
  idx j = upper ? 1 : n, left = n;
  const auto finish = [&](double value) {
    x(j) = diag == NonUnit ? value / a(j, j) : value;
    j += step, --left;
  };
  const auto single = [&] {
    const Rows rows = upper ? Rows{max(1, j - k), j - 1} : Rows{j + 1, min(n, j + k)};
    if (strided && !upper) {
      finish(Level2Facts::single<-1>(rows.count(), up(a, rows.to, j), upwards(x, rows.to), x(j)));
    } else {
      const auto column = down(a, rows.from, j);
      const double* first = strided ? column.p : &x(rows.from);
      finish(Level2Facts::single<-1>(rows.count(), column, x.from(rows.from), x(j), at, first));
    }
  };
  const auto link = [&](double value, idx row, idx column) {
    if (k < n && !Level2Facts::fuses_band_links) return value - x(row) * a(row, column);
    return madd(-x(row), a(row, column), value);
  };
  while (left > (strided ? 0 : n - alone)) single();
  while (left > 1) {
    const idx i = j + step, last = j - step * k;  // the solved row that only column j reaches
    const bool more = k > 0 && last >= 1 && last <= n;
    double s[]{x(j), x(i)};
    const auto take_last = [&] {
      if (more) s[0] = link(s[0], last, j);
    };
    if (upper) {
      const Rows both{max(1, i - k), j - 1};
      const Run<const double> columns[]{down(a, both.from, j), down(a, both.from, i)};
      sum_columns<TwoColumns, -1>(both.count(), columns, x.from(both.from), s,
                                  at.lead(columns[1].p, both.count()));
      take_last();
    } else {
      const Rows both{j + 1, min(n, i + k)};
      take_last();
      sum_columns<TwoColumns, -1>(both.count(), {up(a, both.to, j), up(a, both.to, i)}, upwards(x, both.to),
                                  s);
    }
    finish(s[0]);
    if (k > 0) s[1] = link(s[1], i - step, i);
    finish(s[1]);
  }
  if (left > 0) single();
}

void solve_block(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  with_walk(x, [&](auto x) {
    if (trans == Trans) solve_rows(uplo, diag, n, n, 0, a, x, in_force(Level2Facts::trsv));
    else if (uplo == Upper) solve_in_fours<InTurn>(Case<Upper, NoTrans>{}, diag, n, a, x, {});
    else solve_in_fours<InTurn>(Case<Lower, NoTrans>{}, diag, n, a, x, {});
  });
}
void xdtrsv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  x = x.first(n);
  each_block<32>(n, (uplo == Upper) == (trans == NoTrans), [&](Rows block) {
    const Rows others = beside(uplo, n, block);
    const idx size = block.count();
    const auto rectangle = [&] {
      blas::dgemv(trans, others.count(), size, -1, a.from(others.from, block.from),
                  section(x, trans == NoTrans ? block : others), 1,
                  section(x, trans == NoTrans ? others : block));
    };
    if (trans == Trans) rectangle();
    solve_block(uplo, trans, diag, size, a.from(block.from, block.from), x.from(block.from));
    if (trans == NoTrans) rectangle();
  });
}

// A x = b for a band, two unknowns at a time.
template <class X>
void solve_columns(Uplo uplo, Diag diag, idx n, idx k, CMat a, X x) {
  const idx step = uplo == Upper ? -1 : 1;
  const auto divide = [&](idx j) {
    if (diag == NonUnit) x(j) /= a(j, j);
  };
  idx j = uplo == Upper ? n : 1;
  for (idx left = n; left > 1; left -= 2, j += 2 * step) {
    const idx i = j + step, last = i + step * k;
    divide(j);
    if (k > 0) x(i) = madd(-x(j), a(i, j), x(i));
    divide(i);
    const Rows both = uplo == Upper ? Rows{max(1, j - k), i - 1} : Rows{i + 1, min(n, j + k)};
    const Run<const double> columns[]{down(a, both.from, j), down(a, both.from, i)};
    const double t[]{-x(j), -x(i)};
    add_columns<Chain>(both.count(), columns, t, x.from(both.from));
    if (k > 0 && last >= 1 && last <= n) x(last) = madd(t[1], a(last, i), x(last));
  }
  if (n % 2 == 1) divide(j);
}
void dtbsv(Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x) {
  a = band(a, uplo == Upper ? k : 0);
  with_walk(x.first(n), [&](auto x) {
    if (trans == NoTrans) solve_columns(uplo, diag, n, k, a, x);
    else solve_rows(uplo, diag, n, k, min(n, k), a, x, in_force(Level2Facts::tbsv));
  });
}

}  // namespace
