// The dot products of dots.hpp for a few rows and many columns, where the time goes into reading B. A
// transposed B is read as it lies: the columns of C are in the lanes, and the partial sums in memory.
#pragma once

#include "blas/kernel/common/gemm/dots.hpp"

namespace {

constexpr idx sums_on_stack = 4096;

INLINE bool has_few_dots(const GemmCall& g) { return g.m <= 3 && g.n >= 16; }

// sum[j] goes on with the steps from, from + apart, ... before `end` of the first row and column j.
[[gnu::noinline]] void add_steps(const GemmCall& g, idx from, idx end, idx apart, double* __restrict sum) {
  const auto take = [&]<int Steps>() INLINED {
    for (; from + (Steps - 1) * apart < end; from += Steps * apart) {
      const double *const a = g.a.p + from, *const b = g.b.p + from * g.b.ld;
      for (idx j = 0; j < g.n; ++j)
        for (int q = 0; q < Steps; ++q) sum[j] = madd(a[q * apart], b[j + q * apart * g.b.ld], sum[j]);
    }
  };
  take.template operator()<8>(), take.template operator()<1>();
}

// Row i of C in the order O.
template <class O>
void put_row(const GemmCall& whole, idx i, idx lead) {
  constexpr idx parts = O::lanes * O::vectors(0), most = sums_on_stack / parts;
  alignas(64) double part[parts][most];
  for (idx from = 0; from < whole.n; from += most) {
    const GemmCall g = whole.rows(i, 1).columns(from, min(whole.n - from, most));
    const auto join = [&](idx p, idx q) {
      for (idx j = 0; j < g.n; ++j) part[p][j] += part[q][j];
    };
    for (auto& sums : part) __builtin_memset(sums, 0, 8 * g.n);
    idx done = 0;
    if (g.k >= lead + O::block) {
      done = lead + round_down(g.k - lead, O::block);
      add_steps(g, 0, lead, 1, part[0]);
      for (idx p = 0; p < parts; ++p) add_steps(g, lead + p, done, parts, part[p]);
      for (idx apart = O::lanes; apart < parts; apart *= 2)
        for (idx p = 0; p < parts; ++p)
          if (p % (2 * apart) < O::lanes) join(p, p + apart);
      for (idx apart = O::lanes / 2; apart > 0; apart /= 2)
        for (idx p = 0; p < apart; ++p) join(p, p + apart);
    }
    add_steps(g, done, g.k, 1, part[0]);
    for (idx j = 0; j < g.n; ++j) put_dot(g, 0, j, part[0][j]);
  }
}

// As dots_of_single_columns, for a transposed B.
void few_dots_of_single_columns(const GemmCall& g) {
  for (idx i = 0; i < g.m; ++i)
    if (g.beta == 0) put_row<SequentialDot>(g, i, 0);
    else if (i % 2) put_row<SecondDot>(g, i, lead_of_row(g, i));
    else if (i + 1 < g.m) put_row<FirstDot>(g, i, lead_of_row(g, i + 1));
    else put_row<LoneDot>(g, i, lead_of_row(g, i));
}

// K columns of row i share a pass over the depth.
template <class O, int K>
[[gnu::noinline]] void put_columns(const GemmCall& g, idx i, idx j, idx lead) {
  Run<const double> column[K];
  for (int q = 0; q < K; ++q) column[q] = {&g.b(1, j + q + 1)};
  double sum[K]{};
  sum_columns<O>(g.k, column, Run<const double>{&g.a(1, i + 1)}, sum, lead, i == 0 ? K * g.b.ld - g.k : 0);
  for (int q = 0; q < K; ++q) put_dot(g, i, j + q, sum[q]);
}

// As dots_of_column_pairs.
[[maybe_unused]] void few_dots_of_column_pairs(const GemmCall& g) {
  const idx whole = round_down(g.n, 8), last = g.m - 1;
  for (idx j = 0; j < whole; j += 8) {
    for (idx i = 0; i < round_down(g.m, 2); ++i) put_columns<SharedDot, 8>(g, i, j, lead_of_row(g, 1));
    for (idx q = j; g.m % 2 && q < j + 8; q += 2)
      put_columns<Orders<FirstDot, SecondDot>, 2>(g, last, q, lead_of_row(g, last));
  }
  dots_of_column_pairs(g.columns(whole, g.n - whole));
}

// As dots_in_groups.
[[maybe_unused]] void few_dots_in_groups(const GemmCall& whole) {
  constexpr idx most = sums_on_stack / 8;
  alignas(64) double part[3][2][most];
  const idx paired = round_down(whole.n, 2);
  for (idx from = 0; from < paired; from += most) {
    const GemmCall g = whole.columns(from, min(paired - from, most));
    // Steps products from step l on, as one term of sum p of every row.
    const auto add = [&]<int Steps>(idx l, int p) {
      for (idx i = 0; i < g.m; ++i) {
        const double *const a = &g.a(l + 1, i + 1), *const b = &g.b(1, l + 1);
        for (idx j = 0; j < g.n; ++j) {
          double term = a[0] * b[j];
          for (int q = 1; q < Steps; ++q) term += a[q] * b[j + q * g.b.ld];
          part[i][p][j] += term;
        }
      }
    };
    for (idx i = 0; i < g.m; ++i)
      for (auto& sums : part[i]) __builtin_memset(sums, 0, 8 * g.n);
    idx l = 0;
    for (; l < round_down(g.k, 8); l += 4) add.template operator()<4>(l, l / 4 % 2);
    for (idx i = 0; i < g.m; ++i)
      for (idx j = 0; j < g.n; ++j) part[i][0][j] += part[i][1][j];
    for (; l + 4 <= g.k; l += 4) add.template operator()<4>(l, 0);
    for (; l < g.k; ++l) add.template operator()<1>(l, 0);
    for (idx i = 0; i < g.m; ++i)
      for (idx j = 0; j < g.n; ++j) put_dot(g, i, j, part[i][0][j]);
  }
  if (paired < whole.n) dots_in_groups(whole.columns(paired, 1));
}

}  // namespace
