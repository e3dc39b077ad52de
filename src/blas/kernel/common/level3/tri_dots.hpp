// The orders in which the unblocked routines sum a column of A times a column of B. Each has two forms:
//
//   sum<Sign>(n, a, x, start)   start + Sign a'x, the lanes along the columns
//   few<Sign>(n, term, start)   the same bits for fewer terms than `few_terms`, on any type of vector:
//                               term(k, s) is s + Sign a(k) x(k), k from 0
#pragma once

#include "blas/kernel/common/sum.hpp"

namespace {

namespace tri {

using Column = Run<const double>;

// The start value is the first term of the order O.
template <class O>
struct StartedDot {
  static constexpr idx few_terms = O::block;

  template <int Sign>
  INLINE static double sum(idx n, Column a, Column x, double start) {
    return ordered_sum<O, Sign>(n, a, x, start, sse_lead(x.p));
  }
  template <int Sign, class X, class Term>
  INLINE static X few(idx n, Term term, X start) {
    for (idx k = 0; k < n; ++k) start = term(k, start);
    return start;
  }
  static constexpr bool fused = false;
};

// Blocks of 32 in eight vectors, then fours in their sum. The last terms follow the start value of a product
// one by one; a solve subtracts the finished sum.
struct BlocksAndFoursDot {
  static constexpr idx few_terms = 4;
  static constexpr bool fused = false;

  template <int Sign>
  INLINE static double sum(idx n, Column a, Column x, double start) {
    const auto four = [&](idx k) { return load<4>(a, k) * load<4>(x, k); };
    V<4> v[8]{};
    idx k = 1;
    for (; k + 31 <= n; k += 32)
      for (int r = 0; r < 8; ++r) v[r] += four(k + 4 * r);
    V<4> w = n < 32 ? V<4>{} : ((v[0] + v[1]) + (v[2] + v[3])) + ((v[4] + v[5]) + (v[6] + v[7]));
    for (; k + 3 <= n; k += 4) w += four(k);
    double s = Sign > 0 ? start : 0;
    for (; k <= n; ++k) s += a(k) * x(k);
    return Sign < 0 ? start - (fold<4>(w) + s) : n > 0 ? fold<4>(w) + s : start;
  }
  template <int Sign, class X, class Term>
  INLINE static X few(idx n, Term term, X start) {
    X s = Sign > 0 ? start : X{};
    for (idx k = 0; k < n; ++k) s = term(k, s);
    return Sign < 0 ? start - (X{} - s) : n > 0 ? X{} + s : start;
  }
};

// Blocks of 32 in two vectors of eight, the later half first; the rest in the first vector; the start value
// last.
struct TwoEightsDot {
  static constexpr idx few_terms = 9;
  static constexpr bool fused = true;

  template <int Sign>
  INLINE static double sum(idx n, Column a, Column x, double start) {
    const auto eight = [&](idx k, V<8> s) { return madd(Sign * load<8>(a, k), load<8>(x, k), s); };
    V<8> p{}, q{};
    idx k = 1;
    for (; k + 31 <= n; k += 32) p = eight(k, eight(k + 16, p)), q = eight(k + 8, eight(k + 24, q));
    for (; k + 7 <= n; k += 8) p = eight(k, p);
    if (k <= n) p = madd(Sign * load<8>(a, k, n - k + 1), load<8>(x, k, n - k + 1), p);
    return n > 0 ? fold<8>(p + q) + start : start;
  }
  template <int Sign, class X, class Term>
  INLINE static X few(idx n, Term term, X start) {
    const auto s = [&](idx k) { return k < n ? term(k, X{}) : X{}; };
    return n > 0 ? (((s(0) + s(4)) + (s(2) + s(6))) + ((s(1) + s(5)) + (s(3) + s(7)))) + start : start;
  }
};

}  // namespace tri

}  // namespace
