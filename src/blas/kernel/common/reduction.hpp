// Summation orders. A kernel set writes its order as the way that the terms take:
//
//   Sums<4, 8>{n}.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined().take(t, Into<0>{}).total(t)
//
// says: blocks of 32 terms to eight vectors of four sums, these joined, what is left by fours into the
// result, its lanes joined, and the last terms one by one.
#pragma once

#include "blas/kernel/common/sum.hpp"

namespace {

// Terms: add<W>(sum, i) gives sum plus the terms i to i + W - 1, lane by lane; add<W>(sum, i, count) only the
// first of them.
template <class X>
struct Products {
  X x, y;
  template <int W, class... Count>
  INLINE V<W> add(V<W> sum, idx i, Count... count) const {
    return sum + load<W>(x, i, count...) * load<W>(y, i, count...);
  }
};
template <class X>
struct FusedProducts {
  X x, y;
  template <int W, class... Count>
  INLINE V<W> add(V<W> sum, idx i, Count... count) const {
    return madd<true>(load<W>(x, i, count...), load<W>(y, i, count...), sum);
  }
};
template <class X>
struct Magnitudes {
  X x;
  template <int W, class... Count>
  INLINE V<W> add(V<W> sum, idx i, Count... count) const {
    return sum + __builtin_elementwise_abs(load<W>(x, i, count...));
  }
};

template <int... Sum>
struct Into {};

// R vectors of W running sums over n terms; i is the next term.
template <int W, int R = 1>
struct Sums {
  idx n, i = 1;
  V<W> sum[R]{};

  // As long as enough terms are left, W of them go to each sum named, in turn.
  template <class T, int... To>
  INLINE Sums& take(const T& t, Into<To...>) {
    for (constexpr int block = W * sizeof...(To); i + block <= n + 1; i += block) {
      idx from = i;
      ((sum[To] = t.template add<W>(sum[To], from), from += W), ...);
    }
    return *this;
  }
  // f(i) updates the sums by a block of B terms, as long as there are so many.
  template <int B, class F>
  INLINE Sums& blocks(F f) {
    for (; i + B <= n + 1; i += B) f(i);
    return *this;
  }
  // The next terms go to the first lane, one by one.
  template <class T>
  INLINE Sums& ones(const T& t, idx count = PTRDIFF_MAX) {
    double first = lane(0);
    for (; count > 0 && i <= n; --count, ++i) first = t.template add<1>(first, i);
    lane(0) = first;
    return *this;
  }
  // The next terms, fewer than W, go to one lane each.
  template <class T>
  INLINE Sums& spread(const T& t, idx count) {
    count = min(count, n - i + 1);
    if (count < 1) return *this;
    // The other lanes gain a zero, which would change a sum of -0.
    V<W> number;
    for (int l = 0; l < W; ++l) number[l] = l;
    sum[0] = number < splat<W>(count) ? t.template add<W>(sum[0], i, count) : sum[0];
    i += count;
    return *this;
  }
  INLINE double& lane(int l) { return reinterpret_cast<double*>(sum)[l]; }

  // The same sums as vectors of w lanes, and new ones up to r.
  template <int w, int r>
  INLINE Sums<w, r> split() const {
    static_assert(w * r >= W * R);
    Sums<w, r> parts{n, i};
    __builtin_memcpy(parts.sum, sum, sizeof sum);
    return parts;
  }
  INLINE Sums<W> joined() {  // pairwise
    for (int step = 1; step < R; step *= 2)
      for (int r = 0; r + step < R; r += 2 * step) sum[r] = sum[r] + sum[r + step];
    return {n, i, {sum[0]}};
  }
  INLINE Sums<W> joined_in_turn() {
    for (int r = 1; r < R; ++r) sum[0] = sum[0] + sum[r];
    return {n, i, {sum[0]}};
  }
  INLINE Sums<W / 2> halved() {
    Sums<W / 2, 2> halves = split<W / 2, 2>();
    return halves.joined();
  }

  template <class T>
  INLINE double rest(const T& t, double value) {
    for (; i <= n; ++i) value = t.template add<1>(value, i);
    return value;
  }
  template <class T>
  INLINE double total(const T& t) {
    static_assert(R == 1);
    return rest(t, fold<W>(sum[0]));
  }
};

template <class T>
INLINE double one_by_one(const T& t, idx n) {
  return Sums<1>{n}.total(t);
}

}  // namespace
