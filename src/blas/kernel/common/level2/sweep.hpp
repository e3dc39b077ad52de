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

// Columns in pairs, the first of each in one order and the second in another; lanes and blocks are the same
// in both.
template <class First, class Second>
struct Orders {
  static constexpr int lanes = First::lanes, block = First::block;
  static constexpr bool fused = First::fused;
  static constexpr int vectors(int k) { return k % 2 == 0 ? First::vectors(k) : Second::vectors(k); }
  template <int N>
  INLINE static void add(int k, V<lanes>* sum, const V<lanes> (&a)[N], const V<lanes> (&x)[N]) {
    if (k % 2 == 0) First::add(k, sum, a, x);
    else Second::add(k, sum, a, x);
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
// `once` tells the caches not to keep the lines. That and its own distances each gain up to a tenth in a pass
// that both updates and sums.
template <bool once = false, class A, int K>
INLINE void fetch_ahead(idx i, idx rows, const A (&a)[K], idx next) {
  constexpr idx ahead = !once ? 1024 / K : Set::lanes == 2 ? 320 : 768 / K;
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

// A pass that may be interrupted after any step of whole cache lines. The sums start at s. The first `lead`
// rows, and all of a pass shorter than lead + a block, go one by one. Sign -1 subtracts the products from the
// sums; for y the factors change their sign.
template <class Update, class O, int Sign, int K, class A, class Y, class X>
class Sweep {
 public:
  INLINE Sweep(idx rows, const A (&a)[K], const double (&t)[K], Y y, X x, const double (&s)[K], idx lead,
               idx next)
      : rows_(rows), next_(next), y_(y), x_(x), has_blocks_(rows >= lead + B) {
    for (int k = 0; k < K; ++k) a_[k] = a[k], t_[k] = t[k], s_[k] = s[k];
    if (!has_blocks_) return;
    SINGLY while (i_ <= lead) row();
    for (int k = 0; k < K; ++k) part_[k].start(s_[k]);
  }
  INLINE bool has_step() const { return has_blocks_ && i_ + step_rows <= rows_ + 1; }
  INLINE void step() {
    for (int r = 0; r < step_rows; r += line) fetch_ahead<updates>(i_ + r, rows_, a_, next_);
    UNROLLED for (int r = 0; r < step_rows; r += B) block();
  }
  INLINE void finish(double (&s)[K]) {
    if (has_blocks_) {
      while (has_step()) step();
      SINGLY while (step_rows > B && i_ + B <= rows_ + 1) block();
      for (int k = 0; k < K; ++k) s_[k] = part_[k].joined(O::vectors(k));
    }
    SINGLY while (i_ <= rows_) row();
    for (int k = 0; k < K; ++k) s[k] = s_[k];
  }

 private:
  static constexpr int W = O::lanes, B = O::block, N = B / W, line = 8, step_rows = max(B, line);
  static constexpr bool updates = !__is_same(Update, void);

  INLINE void row() {
    const double xi = x_(i_);
    for (int k = 0; k < K; ++k) s_[k] = madd<O::fused>(Sign * a_[k](i_), xi, s_[k]);
    if constexpr (updates) update_rows<Update, 1>(i_, a_, t_, y_);
    ++i_;
  }
  INLINE void block() {
    V<W> xi[N];
    for (int e = 0; e < N; ++e) xi[e] = load<W>(x_, i_ + e * W);
    UNROLLED for (int k = 0; k < K; ++k) {
      V<W> column[N];
      for (int e = 0; e < N; ++e) column[e] = Sign * load<W>(a_[k], i_ + e * W);
      O::add(k, part_[k].sum, column, xi);
    }
    if constexpr (updates)
      for (int e = 0; e < N; ++e) update_rows<Update, W>(i_ + e * W, a_, t_, y_);
    i_ += B;
  }

  idx rows_, next_, i_ = 1;
  A a_[K];
  Y y_;
  X x_;
  double t_[K], s_[K];
  Partial<W, N> part_[K];
  bool has_blocks_;
};

// The whole pass at once. An order may have a way of its own.
template <class Update, class O, int Sign = 1, int K, class A, class Y, class X>
INLINE void sweep(idx rows, const A (&a)[K], const double (&t)[K], Y y, X x, double (&s)[K], idx lead = 0,
                  idx next = 0) {
  if constexpr (requires { O::template pass<Update, Sign>(rows, a, t, y, x, s, next); })
    O::template pass<Update, Sign>(rows, a, t, y, x, s, next);
  else Sweep<Update, O, Sign, K, A, Y, X>(rows, a, t, y, x, s, lead, next).finish(s);
}

template <class O, int Sign = 1, int K, class A, class X>
INLINE void sum_columns(idx rows, const A (&a)[K], X x, double (&s)[K], idx lead = 0, idx next = 0) {
  const double none[K]{};
  sweep<void, O, Sign>(rows, a, none, x, x, s, lead, next);
}

}  // namespace
