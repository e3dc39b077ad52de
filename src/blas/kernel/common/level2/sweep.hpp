// One pass over the rows that K columns of a matrix share. Columns and vectors are walks (walk.hpp).
//
//   add_columns<Chain>(rows, a, t, y)                y(i) += a[0](i) t[0] + ... + a[K-1](i) t[K-1]
//   sum_columns<Order<...>>(rows, a, x, s, lead)     s[k] += a[k](1) x(1) + ... + a[k](rows) x(rows)
//   sweep<Chain, Order<...>>(rows, a, t, y, x, s, lead)    both, reading the matrix once
#pragma once

#include "blas/kernel/common/sum.hpp"

// Before a loop of a few rounds: the compiler would prepare it for many, with tests that cost more than it
// does.
#define SINGLY _Pragma("clang loop vectorize(disable) interleave(disable) unroll(disable)")
#define UNROLLED _Pragma("clang loop unroll(full)")
// Behind the parameters of a lambda: as a function of its own it would keep what it captures in memory.
#define INLINED __attribute__((always_inline))

namespace {

// How y(i) takes its products: one after the other, column 0 first, or their sum at once.
template <bool Fused>
struct Chained {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    for (int k = 0; k < K; ++k) y = madd<Fused>(a[k], t[k], y);
    return y;
  }
};
using Chain = Chained<Set::fused>;
struct SumFirst {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    T sum = a[0] * t[0];
    for (int k = 1; k < K; ++k) sum = madd(a[k], t[k], sum);
    return y + sum;
  }
};

// The first column in one order and the others in a second; lanes and blocks are the same in both.
template <class First, class Others>
struct Orders {
  static constexpr int lanes = First::lanes, block = First::block;
  static constexpr bool fused = First::fused;
  static constexpr int vectors(int k) { return k == 0 ? First::vectors(k) : Others::vectors(k); }
  template <int N>
  INLINE static void add(int k, V<lanes>* sum, const V<lanes> (&a)[N], const V<lanes> (&x)[N]) {
    if (k == 0) First::add(k, sum, a, x);
    else Others::add(k, sum, a, x);
  }
};

template <class Update, int W, int K, class A, class Y>
INLINE void update_rows(idx i, const A (&a)[K], const double (&t)[K], Y y) {
  V<W> column[K], factor[K];
  for (int k = 0; k < K; ++k) column[k] = load<W>(a[k], i), factor[k] = splat<W>(t[k]);
  store<W>(y, i, Update::add(load<W>(y, i), column, factor));
}

// Asks early for what K columns need later, once for the eight rows of a line: 8 KB in all are on their way.
// The processor's own prefetching begins anew in every column, which costs a fifth of the speed when the
// matrix comes from memory. Behind a column's last row follows, `next` elements on, the one that takes its
// place in the next group. Near matrices have a `next` of 0 and are left alone, strided columns too.
// `once` tells the caches not to keep the lines, which gains a tenth in a pass that both updates and sums.
template <bool once = false, class A, int K>
INLINE void fetch_ahead(idx i, idx rows, const A (&a)[K], idx next) {
  constexpr idx ahead = 1024 / K;
  if constexpr (!requires { a[0].inc; }) {
    if (next == 0) return;
    const idx from = i + ahead + (i + ahead > rows ? next : 0);
    for (int k = 0; k < K; ++k) __builtin_prefetch(&a[k](from), 0, once ? 0 : 3);
  }
}

template <class Update, int K, class A, class Y>
INLINE void add_columns(idx rows, const A (&a)[K], const double (&t)[K], Y y, idx next = 0) {
  each<8>(rows, [&]<int W>(Width<W>, idx i) INLINED {
    if (W == 8) fetch_ahead(i, rows, a, next);
    update_rows<Update, W>(i, a, t, y);
  });
}

// The sums start at s. The first `lead` rows, and all of a pass shorter than lead + a block, go one by one.
// Sign -1 subtracts the products from the sums; for y the factors change their sign. An order may take the
// whole pass over.
template <class Update, class O, int Sign = 1, int K, class A, class Y, class X>
INLINE void sweep(idx rows, const A (&a)[K], const double (&t)[K], Y y, X x, double (&s)[K], idx lead = 0,
                  idx next = 0) {
  if constexpr (requires { O::template pass<Update, Sign>(rows, a, t, y, x, s, next); })
    return O::template pass<Update, Sign>(rows, a, t, y, x, s, next);
  constexpr int W = O::lanes, B = O::block, N = B / W;
  constexpr bool updates = !__is_same(Update, void);
  const auto one = [&](idx i) INLINED {
    const double xi = x(i);
    for (int k = 0; k < K; ++k) s[k] = madd<O::fused>(Sign * a[k](i), xi, s[k]);
    if constexpr (updates) update_rows<Update, 1>(i, a, t, y);
  };

  idx i = 1;
  if (rows >= lead + B) {
    SINGLY for (; i <= lead; ++i) one(i);
    Partial<W, N> part[K];
    for (int k = 0; k < K; ++k) part[k].start(s[k]);
    const auto block = [&](idx i) INLINED {
      V<W> xi[N];
      for (int e = 0; e < N; ++e) xi[e] = load<W>(x, i + e * W);
      UNROLLED for (int k = 0; k < K; ++k) {
        V<W> column[N];
        for (int e = 0; e < N; ++e) column[e] = Sign * load<W>(a[k], i + e * W);
        O::add(k, part[k].sum, column, xi);
      }
      if constexpr (updates)
        for (int e = 0; e < N; ++e) update_rows<Update, W>(i + e * W, a, t, y);
    };
    constexpr int line = 8, step = max(B, line);
    for (; i + step <= rows + 1; i += step) {
      for (int r = 0; r < step; r += line) fetch_ahead<updates>(i + r, rows, a, next);
      UNROLLED for (int r = 0; r < step; r += B) block(i + r);
    }
    SINGLY for (; step > B && i + B <= rows + 1; i += B) block(i);
    for (int k = 0; k < K; ++k) s[k] = part[k].joined(O::vectors(k));
  }
  SINGLY for (; i <= rows; ++i) one(i);
}

template <class O, int Sign = 1, int K, class A, class X>
INLINE void sum_columns(idx rows, const A (&a)[K], X x, double (&s)[K], idx lead = 0, idx next = 0) {
  const double none[K]{};
  sweep<void, O, Sign>(rows, a, none, x, x, s, lead, next);
}

}  // namespace
