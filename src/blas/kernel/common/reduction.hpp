// Summation orders. A kernel set writes its order as the way that the terms take:
//
//   Sums<4, 8>{n}.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined().take(t, Into<0>{}).total(t)
//
// says: blocks of 32 terms to eight vectors of four sums, these joined, what is left by fours into the
// result, its lanes joined, and the last terms one by one. What several sets have in common stands here, the
// rest in their level1_facts.hpp.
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
    if (count > 0) sum[0] = t.template add<W>(sum[0], i, count), i += count;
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

using Contiguous = Run<const double>;

// An increment of 0 names one element again and again.
template <class T>
INLINE bool repeats(const Products<Vec<T>>& t) {
  return t.x.inc == 0 || t.y.inc == 0;
}
template <class T>
INLINE bool repeats(const Products<Run<T>>&) {
  return false;
}

// Blocks of eight terms to eight sums, the rest one by one.
template <class T>
INLINE double eight_sums(const T& t, idx n) {
  return Sums<8>{n}.take(t, Into<0>{}).template split<2, 4>().joined().total(t);
}
// Blocks of pairs go to four pairs of sums in turn, the pairs left over to the first.
template <class T, int... Block>
INLINE double by_pairs(const T& t, idx n, Into<Block...> block) {
  return Sums<8>{n}.take(t, block).template split<2, 4>().take(t, Into<0>{}).joined().total(t);
}

// What holds in most sets.
struct CommonLevel1 {
  static constexpr bool scales_by_one = false;    // SCAL multiplies even by 1
  static constexpr bool skips_zero_axpy = true;   // AXPY returns for a zero factor
  static constexpr bool fuses_norm = false;       // NRM2 adds its squares unrounded
  static constexpr bool upwards = false;          // two increments of -1 count as 1 in a sum
  static constexpr bool singles_upwards = false;  // two negative ones as positive, in single precision
  INLINE static bool fuses_axpy(idx, CVec, DVec) { return Set::fused; }

  template <class T>
  INLINE static double dsdot(const T& t, idx n) {
    return repeats(t) ? one_by_one(t, n) : eight_sums(t, n);
  }
};

// The orders of def, cnr_def and tolv.
struct OrdersInTurn : CommonLevel1 {
  static constexpr bool upwards = true;

  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    const double* const governing = same_phase(t.x.p, t.y.p, 16) ? t.x.p : t.y.p;
    Sums<2, 4> pairs = Sums<8>{n}.ones(t, sse_lead(governing)).take(t, Into<0>{}).split<2, 4>();
    return pairs.take(t, Into<0>{}).ones(t).joined_in_turn().total(t);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    return Sums<2>{n}.take(t, Into<0>{}).ones(t).total(t);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    Sums<2, 4> pairs = Sums<4>{n}.ones(t, sse_lead(t.x.p)).take(t, Into<0, 0, 0, 0>{}).split<2, 4>();
    pairs.take(t, Into<0, 1, 3, 2>{}).take(t, Into<0, 1>{}).take(t, Into<0>{}).ones(t);
    return pairs.joined_in_turn().total(t);
  }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) { return one_by_one(t, n); }
};

// The orders of brak3, and of avx for long vectors.
struct OrdersByPairs : CommonLevel1 {
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    return by_pairs(t, n, Into<0, 0, 0, 0>{});
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    return repeats(t) ? one_by_one(t, n) : eight_sums(t, n);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) { return by_pairs(t, n, Into<0, 0>{}); }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) {
    return Sums<2, 8>{n}.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined().take(t, Into<0>{}).total(t);
  }
};

// What avx2 and avx512_orq do with contiguous vectors. Blocks of 32 products become eight chains of four,
// fused; blocks of 16 magnitudes eight pairs. Each is then added to its sum.
INLINE Sums<8> fused_chains(const Products<Contiguous>& t, idx n) {
  Sums<8> s{n};
  s.blocks<32>([&](idx i) {
    V<8> chain = load<8>(t.x, i + 24) * load<8>(t.y, i + 24);
    for (int from = 16; from >= 0; from -= 8)
      chain = madd<true>(load<8>(t.x, i + from), load<8>(t.y, i + from), chain);
    s.sum[0] = chain + s.sum[0];
  });
  return s;
}
INLINE Sums<2> paired_magnitudes(const Magnitudes<Contiguous>& t, Sums<8> s) {
  s.blocks<16>([&](idx i) { s.sum[0] = t.add<8>(t.add<8>(V<8>{}, i), i + 8) + s.sum[0]; });
  return s.split<2, 4>().take(t, Into<0>{}).joined();
}

}  // namespace
