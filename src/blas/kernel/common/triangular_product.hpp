// x := op(A) x with a triangular A.
#pragma once

#include "blas/kernel/common/gemv.hpp"
#include "blas/kernel/common/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// How the full triangle adds: a result starts with its own group's products, the diagonal's first and the
// others by their distance from it, and a row beside the group takes its products in the same order.
struct FullTriangle {
  using Update = Chain;
  template <class C>
  static constexpr int start(C, Diag, bool, int r, int k) {
    return (C::uplo == Upper) == (C::trans == NoTrans) ? r + k : r - k;
  }
  template <class C>
  static constexpr int column(C, int k) {
    return C::uplo == Upper ? k : 3 - k;
  }
  static constexpr int aligned(Uplo uplo) { return uplo == Upper ? 0 : 3; }
};

// One group of K columns from column j on. All products take the x of before.
template <class How, int K, class C, class M, class X>
INLINE void multiply_group(C c, Diag diag, idx n, M a, X x, idx j, Alignment at) {
  constexpr bool upper = C::uplo == Upper, plain = C::trans == NoTrans;
  const Rows others = beside(C::uplo, n, {j, j + K - 1});
  const auto beyond = x.from(others.from);
  double old[K], now[K];
  for (int r = 0; r < K; ++r) old[r] = x(j + r);
#pragma clang loop unroll(full)
  for (int r = 0; r < K; ++r)
#pragma clang loop unroll(full)
    for (int k = 0; k < (upper == plain ? K - r : r + 1); ++k) {
      const int s = K == 1 ? 0 : How::start(c, diag, __is_same(X, Run<double>), r, k);
      const double factor = s == r && diag == Unit ? 1 : plain ? a(j + r, j + s) : a(j + s, j + r);
      now[r] = k == 0 ? factor * old[s] : madd(factor, old[s], now[r]);
    }
  Run<const double> column[K];
  if constexpr (plain) {
    double t[K];
    for (int k = 0; k < K; ++k) {
      const int s = K == 1 ? 0 : How::column(c, k);
      column[k] = down(a, others.from, j + s), t[k] = old[s];
    }
    add_columns<typename How::Update>(others.count(), column, t, beyond);
  } else {
    for (int k = 0; k < K; ++k) column[k] = down(a, others.from, j + k);
    const double* first = column[K == 1 ? 0 : How::aligned(C::uplo)].p;
    sum_columns<GroupSum>(others.count(), column, beyond, now, at.lead(first, others.count()));
  }
  for (int r = 0; r < K; ++r) x(j + r) = now[r];
}

void multiply_block(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  const bool upwards = (uplo == Upper) != (trans == NoTrans);
  const Alignment at = in_force(Level2Facts::trmv);
  with_case(uplo, trans, [&](auto c) {
    with_walk(x, [&](auto x) {
      in_fours(n, upwards, trans == NoTrans,
               [&]<int K>(Width<K>, idx j) { multiply_group<FullTriangle, K>(c, diag, n, a, x, j, at); });
    });
  });
}

// The x beside a diagonal block is read from `old`, which may be x itself.
void multiply_in_blocks(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x, CVec old) {
  each_block<64>(n, (uplo == Upper) != (trans == NoTrans), [&](Rows block) {
    const Rows others = beside(uplo, n, block);
    const CMat rectangle = a.from(others.from, block.from);
    const auto own = [&] {
      multiply_block(uplo, trans, diag, block.count(), a.from(block.from, block.from), x.from(block.from));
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

}  // namespace
