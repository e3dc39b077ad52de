// x := op(A) x with a triangular A.
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// How the full triangle adds: a result starts with its own group's products, the diagonal's first and the
// others by their distance from it, and a row beside the group takes its products in the same order.
struct FullTriangle {
  using Update = Level2Facts::FourRows;
  template <class C>
  static constexpr int start(C, Diag, bool, int r, int k) {
    return (C::uplo == Upper) == (C::trans == NoTrans) ? r + k : r - k;
  }
  template <class C>
  static constexpr int column(C, int k) {
    return C::uplo == Upper ? k : 3 - k;
  }
  static constexpr int aligned(Uplo uplo) { return uplo == Upper ? 0 : 3; }
  static constexpr bool strided_singly = true;
};
// The packed triangle has orders of its own, most of them by ascending column.
struct PackedTriangle {
  using Update = SumFirst;
  template <class C>
  static constexpr int start(C, Diag diag, bool contiguous, int r, int k) {
    if (C::uplo == Lower) return C::trans == NoTrans ? k : r + k;
    if (C::trans == NoTrans) return contiguous && r == 0 ? (k + 1) % 4 : r + k;
    if (diag == NonUnit) return contiguous ? (k + 1) % (r + 1) : k;
    if (contiguous) return k == 0 ? r : k == r ? 0 : k;
    return k == 0 ? 0 : k == 1 ? r : k - 1;
  }
  template <class C>
  static constexpr int column(C, int k) {
    return k;
  }
  static constexpr int aligned(Uplo) { return 3; }
  static constexpr bool strided_singly = false;
};

// One group of K columns from column j on. All products take the x of before.
template <class How, int K, class C, class M, class X>
INLINE void multiply_group(C c, Diag diag, idx n, M a, X x, idx j, Alignment at) {
  constexpr bool upper = C::uplo == Upper, plain = C::trans == NoTrans, strided = !__is_same(X, Run<double>);
  const Rows others = beside(C::uplo, n, {j, j + K - 1});
  const auto beyond = x.from(others.from);
  double old[K], now[K];
  for (int r = 0; r < K; ++r) old[r] = x(j + r);
#pragma clang loop unroll(full)
  for (int r = 0; r < K; ++r)
#pragma clang loop unroll(full)
    for (int k = 0; k < (upper == plain ? K - r : r + 1); ++k) {
      const int s = K == 1 ? 0 : How::start(c, diag, !strided, r, k);
      const double factor = s == r && diag == Unit ? 1 : plain ? a(j + r, j + s) : a(j + s, j + r);
      now[r] = k == 0 ? factor * old[s] : madd(factor, old[s], now[r]);
    }
  const idx next = next_group<K>(C::uplo, n, a, j, upper == plain ? j + K : j - K);
  Run<const double> column[K];
  if constexpr (plain) {
    double t[K];
    for (int k = 0; k < K; ++k) {
      const int s = K == 1 ? 0 : How::column(c, k);
      column[k] = down(a, others.from, j + s), t[k] = old[s];
    }
    // A strided x goes through memory singly anyway.
    const idx lead = strided ? others.count() : at.always().lead(&beyond(1), others.count());
    add_in_blocks<typename How::Update>(others.count(), column, t, beyond, lead, next);
  } else {
    for (int k = 0; k < K; ++k) column[k] = down(a, others.from, j + k);
    const double* first = column[K == 1 ? 0 : How::aligned(C::uplo)].p;
    if constexpr (K == 1) now[0] = Level2Facts::single(others.count(), column[0], beyond, now[0], at, first);
    else
      sum_columns<Level2Facts::Group>(others.count(), column, beyond, now, at.lead(first, others.count()),
                                      next);
  }
  for (int r = 0; r < K; ++r) x(j + r) = now[r];
}

// All groups of a triangle. Where a strided x takes part in the sums of full columns, these go singly.
template <class How, class M>
void multiply(Uplo uplo, Op trans, Diag diag, idx n, M a, DVec x, bool singles_first, Alignment at) {
  const bool upwards = (uplo == Upper) != (trans == NoTrans);
  with_case(uplo, trans, [&]<class C>(C c) {
    with_walk(x, [&]<class X>(X x) {
      const auto group = [&]<int K>(Width<K>, idx j) { multiply_group<How, K>(c, diag, n, a, x, j, at); };
      if constexpr (C::trans == Trans && How::strided_singly && !__is_same(X, Run<double>))
        for (idx j = 1; j <= n; ++j) group(Width<1>{}, upwards ? n + 1 - j : j);
      else in_fours(n, upwards, singles_first, group);
    });
  });
}

// The x beside a diagonal block is read from `old`, which may be x itself.
void multiply_in_blocks(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x, CVec old) {
  each_block<64>(n, (uplo == Upper) != (trans == NoTrans), [&](Rows block) {
    const Rows others = beside(uplo, n, block);
    const CMat rectangle = a.from(others.from, block.from);
    const auto own = [&] {
      multiply<FullTriangle>(uplo, trans, diag, block.count(), a.from(block.from, block.from),
                             x.from(block.from), trans == NoTrans, in_force(Level2Facts::trmv));
    };
    if (trans == Trans) own();
    xdgemv(trans, others.count(), block.count(), 1, rectangle,
           section(old, trans == NoTrans ? block : others), 1, section(x, trans == NoTrans ? others : block));
    if (trans == NoTrans) own();
  });
}

void xdtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  x = x.first(n);
  multiply_in_blocks(uplo, trans, diag, n, a, x, x);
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

void dtpmv(Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x) {
  multiply<PackedTriangle>(uplo, trans, diag, n, Packed<const double>{ap, n, uplo}, x.first(n), false,
                           in_force(Level2Facts::tpmv));
}

// x := A x for a band. Contiguous columns go in pairs, of which the rows beside them take the left one first.
template <class X>
void multiply_band_columns(Uplo uplo, Diag diag, idx n, idx k, CMat a, X x) {
  const bool upper = uplo == Upper;
  const idx step = upper ? 1 : -1;
  const auto scale = [&](idx j) {
    if (diag == NonUnit) x(j) *= a(j, j);
  };
  idx j = upper ? 1 : n, left = n;
  const auto single = [&] {
    const Rows rows = upper ? Rows{max(1, j - k), j - 1} : Rows{j + 1, min(n, j + k)};
    add_columns<Chain>(rows.count(), {down(a, rows.from, j)}, {x(j)}, x.from(rows.from));
    scale(j);
    j += step, --left;
  };
  const idx alone = !__is_same(X, Run<double>) ? n : upper ? 0 : min(n, k);
  while (left > n - alone) single();
  for (; left > 1; j += 2 * step, left -= 2) {
    const idx i = j + step, last = j - step * k, first = min(i, j);
    const double t[]{x(first), x(first + 1)}, other = x(i), own = x(j);
    const Rows both = upper ? Rows{max(1, i - k), j - 1} : Rows{j + 1, i + k};
    add_columns<Chain>(both.count(), {down(a, both.from, first), down(a, both.from, first + 1)}, t,
                       x.from(both.from));
    scale(j), scale(i);
    if (k == 0) continue;
    if (last >= 1 && last <= n) x(last) = madd(own, a(last, j), x(last));
    x(j) = madd(other, a(j, i), x(j));
  }
  if (left > 0) single();
}
// x := A' x for a band. The two sums of a pair run over the old x, each from its own first row.
template <class X>
void multiply_band_rows(Uplo uplo, Diag diag, idx n, idx k, CMat a, X x, Alignment at) {
  constexpr bool strided = !__is_same(X, Run<double>);
  const bool upper = uplo == Upper;
  const idx step = upper ? -1 : 1;
  const auto start = [&](idx j) { return diag == NonUnit ? x(j) * a(j, j) : x(j); };
  idx j = upper ? n : 1, left = n;
  for (idx full = strided ? 0 : n - k; full > 1; full -= 2, left -= 2, j += 2 * step) {
    const idx i = j + step, from_j = upper ? j - k : j + 1, from_i = upper ? i - k : i + 1;
    const idx lead = Alignment{at.bytes == 0 ? 0 : 64, at.least}.lead(&x(from_i), k);
    const double now = ordered_sum<Level2Facts::First>(k, down(a, from_j, j), x.from(from_j), start(j), lead);
    x(i) = ordered_sum<Level2Facts::Second>(k, down(a, from_i, i), x.from(from_i), start(i), lead);
    x(j) = now;
  }
  for (; left > 0; --left, j += step) {
    const Rows rows = upper ? Rows{max(1, j - k), j - 1} : Rows{j + 1, min(n, j + k)};
    if (strided && upper) {
      x(j) = Level2Facts::single(rows.count(), up(a, rows.to, j), upwards(x, rows.to), start(j));
    } else {
      const auto column = down(a, rows.from, j);
      x(j) = Level2Facts::single(rows.count(), column, x.from(rows.from), start(j), at, column.p);
    }
  }
}
void dtbmv(Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x) {
  a = band(a, uplo == Upper ? k : 0);
  with_walk(x.first(n), [&](auto x) {
    if (trans == NoTrans) multiply_band_columns(uplo, diag, n, k, a, x);
    else multiply_band_rows(uplo, diag, n, k, a, x, in_force(Level2Facts::tbmv));
  });
}

}  // namespace
