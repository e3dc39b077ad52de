// y := alpha A x + beta y with a symmetric A of which one triangle is stored. A column of it counts twice:
// its elements times alpha x(j) go to the other y, and alpha times their sum of products with the other x
// goes to y(j).
#pragma once

#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/triangle.hpp"

namespace {

// Scales y and calls f(triangle, x, y) unless nothing is left to do.
template <class F>
INLINE void symmetric_frame(Uplo uplo, idx n, double alpha, CVec x, double beta, DVec y, F f) {
  if (n < 1) return;
  x = x.first(n), y = y.first(n);
  scale(n, beta, y);
  if (alpha == 0) return;
  with_walks(x, y, [&](auto x, auto y) { with_triangle(uplo, [&](auto triangle) { f(triangle, x, y); }); });
}

// Column j alone, with its `rows` beside the diagonal.
template <class Sums, class M, class X, class Y>
INLINE void symmetric_column(Sums sums, double alpha, M a, X x, Y y, idx j, Rows rows) {
  using O = std::conditional_t<strided<X>, typename Sums::Alternating, typename Sums::First>;
  const double t[]{alpha * x(j)}, own = madd(t[0], a(j, j), y(j));
  double s[]{0};
  sweep<Chain, O>(rows.count(), {down(a, rows.from, j)}, t, y.from(rows.from), x.from(rows.from), s,
                  strided<X> ? 0 : sums.lead(&y(rows.from)));
  y(j) = madd(alpha, s[0], own);
}

// K columns that share a pass over some rows, in the order in which these take them.
template <int K>
struct SymmetricColumns {
  Rows rows;
  idx j[K];
  double t[K];    // alpha x(j)
  double own[K];  // what y(j) holds before alpha times the sum is added
  double s[K];    // the sum; it starts with the terms outside these rows

  template <class M>
  INLINE void find(M a, Contiguous (&column)[K]) const {
    for (int k = 0; k < K; ++k) column[k] = down(a, rows.from, j[k]);
  }
  template <class Y>
  INLINE idx lead(Alignment at, Y y) const {
    return strided<Y> ? 0 : at.lead(&y(rows.from), rows.count());
  }
  template <class Y>
  INLINE void close(double alpha, Y y) const {
    for (int k = 0; k < K; ++k) y(j[k]) = madd(alpha, s[k], own[k]);
  }
};
template <class Update, class Sums, int K, class M, class X, class Y>
INLINE void symmetric_pass(Sums sums, double alpha, M a, X x, Y y, SymmetricColumns<K> c, idx next = 0) {
  using O = std::conditional_t<strided<X>, typename Sums::Sequential, typename Sums::Group>;
  Contiguous column[K];
  c.find(a, column);
  sweep<Update, O>(c.rows.count(), column, c.t, y.from(c.rows.from), x.from(c.rows.from), c.s,
                   c.lead(sums, y), next);
  c.close(alpha, y);
}

// Full storage: columns j to j + 3, with their own triangle taken in.
template <Uplo uplo, class Sums, class X, class Y>
INLINE SymmetricColumns<4> symmetric_group(idx n, double alpha, CMat a, X x, Y y, idx j) {
  // In these orders the rows beside the group and its own rows take the columns, and the sums its own rows.
  static constexpr int turns[][4]{{3, 2, 1, 0}, {2, 3, 0, 1}, {0, 1, 2, 3}};
  constexpr const int* columns = turns[strided<X> ? 0 : uplo == Upper ? 1 : 2];
  static constexpr GroupTurns products = uplo == Lower ? up_to_the_diagonal
                                         : strided<X>  ? from_the_diagonal_on
                                                       : GroupTurns{"2310", "231", "23", "3"};
  static constexpr GroupTurns terms = uplo == Upper ? before_the_diagonal : GroupTurns{"123", "23", "3", ""};

  const CMat block = a.from(j + 1, j + 1);  // counts from 0
  SymmetricColumns<4> g;
  g.rows = beside(uplo, n, {j, j + 3});
  UNROLLED for (int k = 0; k < 4; ++k) {
    const int r = columns[k];
    g.j[k] = j + r, g.t[k] = alpha * x(j + r), g.own[k] = y(j + r), g.s[k] = terms.of[r][0] ? nothing : 0;
    each_turn(products.of[r], [&](int c) { g.own[k] = madd(alpha * x(j + c), block(r, c), g.own[k]); });
    each_turn(terms.of[r],
              [&](int i) { g.s[k] = madd<Sums::Sequential::fused>(block(i, r), x(j + i), g.s[k]); });
  }
  return g;
}
// Two groups side by side, the second always behind the first: every row still takes them in their order. The
// first must have a step to get ahead with.
template <Uplo uplo, class Sums>
INLINE void two_symmetric_groups(Sums sums, idx n, double alpha, CMat a, Contiguous x, Run<double> y, idx j) {
  const auto begin = [&](const SymmetricColumns<4>& c, idx j) INLINED {
    Contiguous column[4];
    c.find(a, column);
    return Sweep<Level2Facts::FourColumns, typename Sums::Group, 1, 4, Contiguous, Run<double>, Contiguous>(
        c.rows.count(), column, c.t, y.from(c.rows.from), x.from(c.rows.from), c.s, c.lead(sums, y),
        next_group<4>(uplo, n, a, j, j + 8));
  };
  SymmetricColumns<4> first = symmetric_group<uplo, Sums>(n, alpha, a, x, y, j);
  auto ahead = begin(first, j);
  ahead.step();
  SymmetricColumns<4> second = symmetric_group<uplo, Sums>(n, alpha, a, x, y, j + 4);
  auto behind = begin(second, j + 4);
  while (ahead.has_step()) {
    ahead.step();
    behind.step();
  }
  ahead.finish(first.s);
  first.close(alpha, y);
  behind.finish(second.s);
  second.close(alpha, y);
}
template <Uplo uplo, class Sums, class X, class Y>
void symmetric_full(Triangle<uplo>, Sums sums, idx n, double alpha, CMat a, X x, Y y, Rows columns) {
  auto [j, last] = columns;
  for (; j + 3 <= last; j += 4) {
    // With four lanes, eight columns come from memory faster than four by a twelfth, but from a cache slower
    // by a fifth. A triangle of order 3000 takes 36 MB.
    if constexpr (!strided<X> && L == 4)
      if (n >= 3000 && on_grid(y.p) && j + 7 <= last && beside(uplo, n, {j, j + 7}).count() >= 16) {
        two_symmetric_groups<uplo>(sums, n, alpha, a, x, y, j);
        j += 4;
        continue;
      }
    symmetric_pass<Level2Facts::FourColumns>(sums, alpha, a, x, y,
                                             symmetric_group<uplo, Sums>(n, alpha, a, x, y, j),
                                             next_group<4>(uplo, n, a, j, j + 4));
  }
  SINGLY for (; j <= last; ++j) symmetric_column(sums, alpha, a, x, y, j, beside(uplo, n, {j, j}));
}
template <bool twin>
void symv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  symmetric_frame(uplo, n, alpha, x, beta, y, [&](auto triangle, auto x, auto y) {
    symmetric_full(triangle, in_force<twin>(Level2Facts::symv), n, alpha, a, x, y, {1, n});
  });
}
constexpr auto xdsymv = symv<false>;
void xdsymv_columns(Uplo uplo, idx n, idx from, idx to, double alpha, CMat a, CVec x, DVec y) {
  symmetric_frame(uplo, n, alpha, x, 1, y, [&](auto triangle, auto x, auto y) {
    symmetric_full(triangle, in_force(Level2Facts::symv), n, alpha, a, x, y, {from, to});
  });
}

// Packed storage: contiguous vectors take the columns in pairs, the shorter column first.
template <Uplo uplo, class Sums, class X, class Y>
void symmetric_packed(Triangle<uplo>, Sums sums, idx n, double alpha, const double* ap, X x, Y y) {
  using Update = Level2Facts::PackedPair;
  const Packed<const double> a{ap, n, uplo};
  idx j = 1;
  if constexpr (!strided<X>) {
    for (; j < n; j += 2) {
      const idx p = uplo == Upper ? j : j + 1, q = uplo == Upper ? j + 1 : j;
      const double t[]{alpha * x(p), alpha * x(q)}, row[]{a(p, p), a(p, q)};
      const SymmetricColumns<2> pair{
          .rows = beside(uplo, n, {j, j + 1}),
          .j = {p, q},
          .t = {t[0], t[1]},
          .own = {uplo == Upper ? Chain::add(y(p), row, t) : Update::add(y(p), row, t),
                  madd(t[1], a(q, q), y(q))},
          .s = {0, a(p, q) * x(p)}};
      symmetric_pass<Update>(sums, alpha, a, x, y, pair, next_group<2>(uplo, n, a, j, j + 2));
    }
    if (uplo == Lower && j == n) {  // without alpha times an empty sum, which an infinite alpha would show
      y(n) = madd(alpha * x(n), a(n, n), y(n));
      return;
    }
  }
  for (; j <= n; ++j) symmetric_column(sums, alpha, a, x, y, j, beside(uplo, n, {j, j}));
}
void dspmv(Uplo uplo, idx n, double alpha, const double* ap, CVec x, double beta, DVec y) {
  symmetric_frame(uplo, n, alpha, x, beta, y, [&](auto triangle, auto x, auto y) {
    symmetric_packed(triangle, in_force(Level2Facts::spmv), n, alpha, ap, x, y);
  });
}

// Band storage: columns j and j + 1. One of them has a row of its own beyond the rows that they share, and
// the element between the two goes into both sums. Where the first row of the matrix clips both columns there
// is no such row, and y(j + 1) takes that element directly.
template <Uplo uplo, class Sums, class X, class Y>
INLINE void symmetric_band_pair(Sums sums, idx n, idx k, double alpha, CMat a, X x, Y y, idx j) {
  const idx i = j + 1;
  const double t[]{alpha * x(j), alpha * x(i)};
  double s[2]{}, second = y(i);
  if (k > 0) {
    constexpr int longer = uplo == Upper ? 0 : 1;
    const idx row = uplo == Upper ? j - k : i + k;
    const double between = uplo == Upper ? a(j, i) : a(i, j);
    s[0] = between * x(i);
    if (row < 1) {
      second = madd(t[0], between, second);
    } else {
      const double outermost = a(row, j + longer);
      s[1] = between * x(j);
      s[longer] = madd(outermost, x(row), s[longer]);
      y(row) = madd(t[longer], outermost, y(row));
    }
  }
  const SymmetricColumns<2> pair{.rows = beside(uplo, n, k, {j, i}),
                                 .j = {j, i},
                                 .t = {t[0], t[1]},
                                 .own = {madd(t[0], a(j, j), y(j)), madd(t[1], a(i, i), second)},
                                 .s = {s[0], s[1]}};
  symmetric_pass<Chain>(sums, alpha, a, x, y, pair);
}
// Contiguous vectors take the whole columns in pairs, and apart from them those that the first row clips.
template <Uplo uplo, class Sums, class X, class Y>
void symmetric_band(Triangle<uplo>, Sums sums, idx n, idx k, double alpha, CMat a, X x, Y y) {
  const idx ends[]{uplo == Upper ? min(n, k) : n - k, n};
  idx j = 1;
  SINGLY for (int range = 0; range < 2; ++range) {
    if constexpr (!strided<X>)
      if (uplo == Upper || range == 0)
        for (; j < ends[range]; j += 2) symmetric_band_pair<uplo>(sums, n, k, alpha, a, x, y, j);
    for (; j <= ends[range]; ++j) symmetric_column(sums, alpha, a, x, y, j, beside(uplo, n, k, {j, j}));
  }
}
template <bool twin>
void sbmv(Uplo uplo, idx n, idx k, double alpha, CMat a, CVec x, double beta, DVec y) {
  symmetric_frame(uplo, n, alpha, x, beta, y, [&](auto triangle, auto x, auto y) {
    symmetric_band(triangle, in_force<twin>(Level2Facts::sbmv), n, k, alpha, band(a, uplo == Upper ? k : 0),
                   x, y);
  });
}
constexpr auto dsbmv = sbmv<false>;

}  // namespace
