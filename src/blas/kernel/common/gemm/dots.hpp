// C := beta C + alpha A' op(B) without packing: each element is a dot product, whose order depends on the
// element's place in C.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/level2/sweep.hpp"

namespace {

// The more sums share a pass over the depth, the fewer vectors each of them has.
using SharedDot = Order<Set::lanes, 1, Set::lanes>;
using FirstDot = Order<Set::lanes, 2, 4 * Set::lanes>;   // of two
using SecondDot = Order<Set::lanes, 1, 4 * Set::lanes>;  // of two
using LoneDot = Order<Set::lanes, 4, 4 * Set::lanes>;
using SequentialDot = Order<1, 1, 1>;
using PairedDots = Orders<FirstDot, SecondDot>;

INLINE void put_dot(const GemmCall& g, idx i, idx j, double sum) {
  double& c = g.c(i + 1, j + 1);
  c = g.beta == 0 ? g.alpha * sum : madd(g.beta, c, g.alpha * sum);
}

// The elements of column j from row i on, K rows at a time while they lie before `end`; x is that column of
// op(B). Returns the next row.
template <class O, int K, class X>
[[gnu::noinline]] idx put_dots(const GemmCall& g, idx i, idx end, idx j, X x, idx lead) {
  for (; i + K <= end; i += K) {
    Run<const double> row[K];
    for (int q = 0; q < K; ++q) row[q] = {&g.a(1, i + q + 1)};
    double sum[K]{};
    // The first column to meet long rows asks for the next ones.
    sum_columns<O>(g.k, row, x, sum, lead, j == 0 && g.k >= 256 ? K * g.a.ld - g.k : 0);
    for (int q = 0; q < K; ++q) put_dot(g, i + q, j, sum[q]);
  }
  return i;
}

// f(first row, end, j, x) for every column j and every block of eight rows, x being that column of op(B).
// Several columns meet a block of rows while it is near. The rows of a transposed B are gathered first, on
// the stack: the callers must not be inlined.
template <class F>
INLINE void each_block(const GemmCall& g, F f) {
  const auto blocks = [&](idx j, idx columns, auto column) {
    for (idx i = 0; i < g.m; i += 8)
      for (idx q = 0; q < columns; ++q) f(i, min(g.m, i + 8), j + q, column(q));
  };
  constexpr idx room = 8192;
  const Lines b = columns_of_b(g);
  if (b.across && g.k > room) return blocks(0, g.n, [&](idx q) { return g.b.right(q + 1, 1); });

  alignas(64) double gathered[room];
  const idx most = b.across && 8 * g.k > room ? room / g.k : 8;
  for (idx j = 0; j < g.n; j += most) {
    const idx columns = min(g.n - j, most);
    Lines near = b.from(j, 0);
    if (b.across) {
      for (idx l = 0; l < g.k; ++l) {
        const double* const from = near.p + l * near.ld;
        __builtin_prefetch(from + 2 * most - 1, 0, 2);
        for (idx q = 0; q < columns; ++q) gathered[l + q * g.k] = from[q];
      }
      near = {gathered, g.k, false};
    }
    blocks(j, columns, [&](idx q) { return Run<const double>{near.p + q * near.ld}; });
  }
}

// Rows in pairs, and a last one alone. lead(i) tells where the vectors begin when row i decides.
template <class Lone, class X, class Lead>
INLINE void put_pairs(const GemmCall& g, idx i, idx end, idx j, X x, Lead lead) {
  if (i + 4 <= end) i = put_dots<PairedDots, 4>(g, i, end, j, x, lead(i + 1));
  if (i + 2 <= end) i = put_dots<PairedDots, 2>(g, i, end, j, x, lead(i + 1));
  if (i < end) put_dots<Lone, 1>(g, i, end, j, x, lead(i));
}
// A column of B that no other shares its passes with: rows in fours, then the others. The column decides.
template <class Lone>
INLINE void put_single_column(const GemmCall& g, idx i, idx end, idx j, Run<const double> x) {
  const idx lead = sse_lead(x.p);
  if (i + 8 <= end) i = put_dots<SharedDot, 8>(g, i, end, j, x, lead);
  if (i + 4 <= end) i = put_dots<SharedDot, 4>(g, i, end, j, x, lead);
  put_pairs<Lone>(g, i, end, j, x, [=](idx) { return lead; });
}
INLINE idx lead_of_row(const GemmCall& g, idx i) { return sse_lead(g.a.from(1, i + 1).p); }

[[gnu::noinline]] void dots_of_single_columns(const GemmCall& g) {
  each_block(g, [&]<class X>(idx i, idx end, idx j, X x) {
    if constexpr (__is_same(X, Run<const double>))
      if (g.tb == NoTrans) return put_single_column<LoneDot>(g, i, end, j, x);
    if (g.beta != 0) return put_pairs<LoneDot>(g, i, end, j, x, [&](idx i) { return lead_of_row(g, i); });
    i = put_dots<SequentialDot, 4>(g, i, end, j, x, 0);
    put_dots<SequentialDot, 1>(g, i, end, j, x, 0);
  });
}

// B is not transposed. Within a pair of columns the second row of each pair of rows decides, and those all
// lie alike; an odd last row takes the two columns as its first and second.
[[gnu::noinline]] void dots_of_column_pairs(const GemmCall& g) {
  using Lone = std::conditional_t<Set::lanes == 2, LoneDot, FirstDot>;
  each_block(g, [&]<class X>(idx i, idx end, idx j, X x) {
    if constexpr (__is_same(X, Run<const double>)) {
      if (j >= round_down(g.n, 2)) return put_single_column<Lone>(g, i, end, j, x);
      const idx lead = lead_of_row(g, 1);
      if (i + 8 <= end) i = put_dots<SharedDot, 8>(g, i, end, j, x, lead);
      if (i + 2 <= end) i = put_dots<SharedDot, 2>(g, i, end, j, x, lead);
      if (i == end) return;
      if (j % 2 == 0) put_dots<FirstDot, 1>(g, i, end, j, x, lead_of_row(g, i));
      else put_dots<SecondDot, 1>(g, i, end, j, x, lead_of_row(g, i));
    }
  });
}

// Four products make a group. Of every Step groups, group u goes to sum u mod Sums.
template <int Sums, int Step, class X>
[[gnu::noinline]] double sum_in_groups(idx k, Run<const double> a, X x) {
  const auto pair = [&](idx l) { return load<2>(a, l) * load<2>(x, l); };
  Partial<2, Sums / 2> part;
  idx l = 1;
  for (; l + 4 * Step <= k + 1; l += 4 * Step)
    for (int u = 0; u < Step; u += 2) {
      const idx at = l + 4 * u;
      V<2> front[]{pair(at), pair(at + 4)}, back[]{pair(at + 2), pair(at + 6)};
      transpose<2>(front), transpose<2>(back);
      part.sum[u % Sums / 2] += front[0] + front[1] + back[0] + back[1];
    }
  double sum = part.joined();
  const auto product = [&](idx l) { return a(l) * x(l); };
  for (; l + 3 <= k; l += 4) sum += product(l) + product(l + 1) + product(l + 2) + product(l + 3);
  for (; l <= k; ++l) sum += product(l);
  return sum;
}

// The sums of a last column that has no partner.
constexpr int last_column_parts = Set::lanes == 2 ? 4 : 2;

// B is transposed.
[[gnu::noinline]] void dots_in_groups(const GemmCall& g) {
  each_block(g, [&](idx i, idx end, idx j, auto x) {
    for (; i < end; ++i) {
      const Run<const double> row{&g.a(1, i + 1)};
      put_dot(g, i, j,
              j < round_down(g.n, 2) ? sum_in_groups<2, 2>(g.k, row, x)
                                     : sum_in_groups<last_column_parts, 8>(g.k, row, x));
    }
  });
}

}  // namespace
