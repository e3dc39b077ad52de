// What the kernels of triangular and symmetric matrices share: where the elements of a triangle lie, and
// the ways through its columns.
#pragma once

#include "blas/kernel/common/walk.hpp"
#include "level2_facts.hpp"

namespace {

using TwoColumns = Orders<Level2Facts::First, Level2Facts::Second>;

template <class T>
struct Packed {
  T* p;
  idx n;
  Uplo uplo;

  INLINE T& operator()(idx i, idx j) const {
    return p[(i - 1) + (uplo == Upper ? j * (j - 1) / 2 : (j - 1) * (2 * n - j) / 2)];
  }
};
// A stored band reads like a full matrix whose columns lie one element closer together.
INLINE CMat band(CMat a, idx above) { return {a.p + above, a.ld - 1}; }

// Column j of any of them from row i on, downwards or upwards.
template <class M>
INLINE auto down(M a, idx i, idx j) {
  return Run<std::remove_reference_t<decltype(a(i, j))>>{&a(i, j)};
}
template <class M>
INLINE auto up(M a, idx i, idx j) {
  return Back<std::remove_reference_t<decltype(a(i, j))>>{&a(i, j)};
}

// A vector from element i back to its first.
template <class T>
INLINE Back<T> upwards(Run<T> x, idx i) {
  return {&x(i)};
}
template <class T>
INLINE Vec<T> upwards(Vec<T> x, idx i) {
  return {&x(i), -x.inc};
}

struct Rows {
  idx from, to;
  INLINE idx count() const { return to - from + 1; }
};
// The rows that a triangle of order n has beside its diagonal block of the rows `own`.
INLINE Rows beside(Uplo uplo, idx n, Rows own) {
  return uplo == Upper ? Rows{1, own.from - 1} : Rows{own.to + 1, n};
}

// For fetch_ahead(): from the end of a column beside the group of K from j on to its successor in the group
// from `then` on. 0 when the triangle fits into a second-level cache of 1 MB.
template <int K, class M>
INLINE idx next_group(Uplo uplo, idx n, M a, idx j, idx then) {
  if (n * n < 1 << 18 || then < 1 || then + K - 1 > n) return 0;
  const Rows now = beside(uplo, n, {j, j + K - 1}), later = beside(uplo, n, {then, then + K - 1});
  return &a(later.from, then) - &a(now.from, j) - now.count();
}

// Some elements of a vector that stands at element 1, as the BLAS hands them over.
template <class T>
INLINE Vec<T> section(Vec<T> x, Rows rows) {
  return {&x(x.inc < 0 ? rows.to : rows.from), x.inc};
}

// f(x) with a contiguous vector as one.
template <class T, class F>
INLINE void with_walk(Vec<T> x, F f) {
  if (x.inc == 1) f(Run<T>{x.p});
  else f(x);
}

// f(rows) for every diagonal block of B rows; the short one comes last.
template <idx B, class F>
INLINE void each_block(idx n, bool upwards, F f) {
  for (idx done = 0; done < n; done += B) {
    const idx size = min(B, n - done), from = upwards ? n - done - size + 1 : done + 1;
    f(Rows{from, from + size - 1});
  }
}

// f(Width<4>{}, first column) for groups of four columns and f(Width<1>{}, column) for the n mod 4 others,
// which come first or last.
template <class F>
INLINE void in_fours(idx n, bool upwards, bool singles_first, F f) {
  idx done = 0;
  const auto take = [&]<int K>(Width<K> width, idx until) {
    for (; done < until; done += K) f(width, upwards ? n - done - K + 1 : done + 1);
  };
  if (singles_first) take(Width<1>{}, n % 4);
  take(Width<4>{}, singles_first ? n : n - n % 4);
  take(Width<1>{}, n);
}

// f(Case<uplo, trans>{}): kernels whose orders differ from case to case know theirs at compile time.
template <Uplo U, Op T>
struct Case {
  static constexpr Uplo uplo = U;
  static constexpr Op trans = T;
};
template <class F>
INLINE void with_case(Uplo uplo, Op trans, F f) {
  if (uplo == Upper) trans == NoTrans ? f(Case<Upper, NoTrans>{}) : f(Case<Upper, Trans>{});
  else trans == NoTrans ? f(Case<Lower, NoTrans>{}) : f(Case<Lower, Trans>{});
}

}  // namespace
