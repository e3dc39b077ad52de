// The leaves from the left in the SSE2 sets: two positions at a time, each element one dot product with its
// even and its odd terms summed apart. Where the sums of a set follow the alignment, those with A' begin
// their pairs at a 16-byte boundary.
#pragma once

#include "blas/kernel/common/level3/tri_block.hpp"
#include "blas/kernel/common/sum.hpp"

namespace {

namespace tri {

// What R positions from `first` take of all n = first positions before them, by rising index: columns of A
// where they lie, rows of A as copies.
template <int R>
struct Coefficients {
  static constexpr idx longest_row = 256;
  idx n, lowest;
  const double* a[R];
  alignas(16) double rows[R][longest_row];

  INLINE Coefficients(const Block& t, idx first) : n(first), lowest(n > 0 ? t.lowest(0, n) : 0) {
    const idx step = t.rising ? t.a.column : -t.a.column;
    const double* const from = &t.a(first, lowest);
    for (int r = 0; r < R; ++r) a[r] = t.transposed ? from + r * t.a.row : rows[r];
    for (idx k = 0; k < n && !t.transposed; ++k)
      for (int r = 0; r < R; ++r) rows[r][k] = from[k * step + r * t.a.row];
  }
  // The elements of right-hand side c that they multiply.
  INLINE const double* column(const Block& t, idx c) const { return &t.b(lowest, c); }
};

// v[r][c] += Sign a[r]'x[c] for C columns `ld` apart. The first `lead` terms and an odd last one go singly.
// Downwards from the last term there are none of these.
template <int Sign, bool downwards, int R, int C>
INLINE void add_in_pairs(const Coefficients<R>& k, const double* x, idx ld, idx lead, double (&v)[R][C]) {
  const auto all = [](auto f) { unrolled<C, R>([&](int c, int r) { f(r, c); }); };
  const auto one = [&](idx i) { all([&](int r, int c) { v[r][c] += Sign * (k.a[r][i] * x[i + c * ld]); }); };
  idx i = 0;
  if (k.n >= lead + 2) {
    if (lead > 0) one(i++);
    V<2> s[R][C];
    all([&](int r, int c) { s[r][c] = downwards ? V<2>{0, v[r][c]} : V<2>{v[r][c], 0}; });
    for (; i + 2 <= k.n; i += 2) {
      const idx at = downwards ? k.n - 2 - i : i;
      all([&](int r, int c) { s[r][c] += Sign * (load<2>(k.a[r] + at) * load<2>(x + at + c * ld)); });
    }
    all([&](int r, int c) { v[r][c] = fold<2>(s[r][c]); });
  }
  for (; i < k.n; ++i) one(i);
}

// f<C>(c) for the columns from c: in fours, in pairs, and an odd last one.
template <class F>
INLINE void each_columns(idx count, F f) {
  each<4>(count, [&]<int C>(Width<C>, idx c) { f.template operator()<C>(c - 1); });
}

// --- solves ---

// The edges of a solve have few sums at a time, and more chains in each: the first of two, the second, and
// the one in the corner.
using FirstOfTwo = Order<2, 2, 8>;
using SecondOfTwo = Order<2, 1, 8>;
using Alone = Order<2, 4, 8>;

template <class O, int R>
INLINE double minus_edge(const Coefficients<R>& k, int r, const double* x, idx lead, double value) {
  return ordered_sum<O, -1>(k.n, Column{k.a[r]}, Column{x}, value, lead);
}

template <bool rising>
void solve_pair(const Block& __restrict t, idx p) {
  const Coefficients<2> k(t, p);
  const idx lead = rising && t.transposed ? sse_lead(&t.a(p + 1, 0)) : 0;
  const double first = 1 / t.own(p), second = 1 / t.own(p + 1), between = t.a(p + 1, p);
  each_columns(t.count, [&]<int C>(idx from) {
    const double* const x = k.column(t, from);
    double v[2][C];
    for (int c = 0; c < C; ++c) v[0][c] = t.b(p, from + c), v[1][c] = t.b(p + 1, from + c);
    if constexpr (rising && C == 1) {
      v[0][0] = minus_edge<FirstOfTwo>(k, 0, x, lead, v[0][0]);
      v[1][0] = minus_edge<SecondOfTwo>(k, 1, x, lead, v[1][0]);
    } else {
      add_in_pairs<-1, !rising>(k, x, t.b.column, lead, v);
    }
    for (int c = 0; c < C; ++c) {
      const double solved = t.b(p, from + c) = v[0][c] * first;
      t.b(p + 1, from + c) = (v[1][c] - between * solved) * second;
    }
  });
}

template <bool rising>
void solve_odd_position(const Block& __restrict t, idx p) {
  const Coefficients<1> k(t, p);
  const double reciprocal = 1 / t.own(p);
  each_columns(t.count, [&]<int C>(idx from) {
    const double* const x = k.column(t, from);
    double v[1][C];
    for (int c = 0; c < C; ++c) v[0][c] = t.b(p, from + c);
    if constexpr (C == 1) {
      v[0][0] = minus_edge<Alone>(k, 0, x, sse_lead(x), v[0][0]);
    } else if constexpr (rising) {
      const idx ld = t.b.column, lead = sse_lead(x + ld);
      for (int c = 0; c < C; c += 2) {
        v[0][c] = minus_edge<FirstOfTwo>(k, 0, x + c * ld, lead, v[0][c]);
        v[0][c + 1] = minus_edge<SecondOfTwo>(k, 0, x + (c + 1) * ld, lead, v[0][c + 1]);
      }
    } else {
      add_in_pairs<-1, true>(k, x, t.b.column, 0, v);
    }
    for (int c = 0; c < C; ++c) t.b(p, from + c) = v[0][c] * reciprocal;
  });
}

// The terms come as they were solved, but for the corner's.
inline void solve_in_pairs(const Block& t) {
  for (idx p = 0; p + 1 < t.order; p += 2) (t.rising ? solve_pair<true> : solve_pair<false>)(t, p);
  if (t.order % 2) (t.rising ? solve_odd_position<true> : solve_odd_position<false>)(t, t.order - 1);
}

// --- products ---

// The 2 x 2 block on the diagonal first, then the other terms by rising index. B is multiplied by alpha
// already.
inline void multiply_in_pairs(const Block& __restrict t) {
  for (idx p = t.order - 2; p >= 0; p -= 2) {
    const Coefficients<2> k(t, p);
    const double first = t.own(p), second = t.own(p + 1), between = t.a(p + 1, p);
    each_columns(t.count, [&]<int C>(idx from) {
      const idx lead = t.transposed ? sse_lead(k.column(t, from + (C > 1))) : 0;
      double v[2][C];
      for (int c = 0; c < C; ++c) {
        v[0][c] = first * t.b(p, from + c);
        v[1][c] = second * t.b(p + 1, from + c) + between * t.b(p, from + c);
      }
      add_in_pairs<1, false>(k, k.column(t, from), t.b.column, lead, v);
      for (int c = 0; c < C; ++c) t.b(p, from + c) = v[0][c], t.b(p + 1, from + c) = v[1][c];
    });
  }
  if (t.order % 2 && !t.unit)
    for (idx c = 0; c < t.count; ++c) t.b(0, c) *= t.a(0, 0);
}

}  // namespace tri

}  // namespace
