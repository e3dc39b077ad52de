// Products of a few steps, where the time goes into updating C: down several of its columns at a time,
// against a copy of A.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/level2/sweep.hpp"
#include "blas/kernel/common/stack.hpp"

namespace {

// With more steps the packed tiles are as fast.
constexpr int shallow_depth = Set::lanes == 2 ? 3 : Set::lanes == 4 ? 4 : 7;

INLINE bool is_shallow(const GemmCall& g) {
  return g.k >= 1 && g.k <= shallow_depth && (g.m >= 32 || g.n >= 32);
}

// Vectors that lie in C wholly, and those of which only the first `rows` rows of a pair do.
struct WholeVectors {
  INLINE V<Set::lanes> get(const double* p, int r) const { return load<Set::lanes>(p + r * Set::lanes); }
  INLINE void put(double* p, int r, V<Set::lanes> v) const { store<Set::lanes>(p + r * Set::lanes, v); }
};
struct FirstRows {
  static constexpr int L = Set::lanes;
  idx rows;

  INLINE V<L> get(const double* p, int r) const { return load_first<L>(p + r * L, rows - r * L); }
  INLINE void put(double* p, int r, V<L> v) const { store_first<L>(p + r * L, v, rows - r * L); }
};

// C := finish(C, start(C) + the K products one by one). The first `lead` rows bring the vectors of C to their
// boundaries.
template <int K, class Start, class Finish>
[[gnu::noinline]] void update_shallow(idx m, idx n, idx lead, CMat a, const Factor& b, DMat c, Start start,
                                      Finish finish) {
  constexpr int L = Set::lanes, W = L == 2 ? 4 : 8, H = max(2 * L, 8);
  constexpr int spread = L == 2 ? 2 : 1;  // wider vectors have a load that fills all lanes
  const idx ahead = min<idx>(m, 1536 / W);
  for (idx from = 0; from < n; from += W, c = c.from(1, W + 1)) {
    const idx columns = min<idx>(n - from, W);
    // Another thread may be writing to the columns behind the last ones.
    const idx gap = min<idx>(n - from - W, W) * c.ld - m;
    V<spread> y[W][K];
    SINGLY for (idx j = 0; j < columns; ++j) {
      for (int l = 0; l < K; ++l) y[j][l] = splat<spread>(b.factor * *b.lines.from(from + j, l).p);
    }
    // A pair of vectors from row i on.
    const auto update = [&](idx i, idx columns, auto vectors) INLINED {
      V<L> x[K][2];
      UNROLLED for (int l = 0; l < K; ++l) {
        for (int r = 0; r < 2; ++r) x[l][r] = vectors.get(&a(i + 1, l + 1), r);
      }
      for (idx j = 0; j < columns; ++j) {
        double* const to = &c(i + 1, j + 1);
        const V<L> old[]{vectors.get(to, 0), vectors.get(to, 1)};
        V<L> sum[]{start(old[0]), start(old[1])};
        UNROLLED for (int l = 0; l < K; ++l) {
          for (int r = 0; r < 2; ++r) sum[r] = madd(x[l][r], splat<L>(y[j][l]), sum[r]);
        }
        for (int r = 0; r < 2; ++r) vectors.put(to, r, finish(old[r], sum[r]));
      }
    };
    idx i = lead;
    SINGLY for (; columns == W && i + H <= m; i += H) {
      // Values of y that have no register are read where they are. Copies of them would lie unaligned.
      if (K * W > 8) asm("" : "+m"(y));
      const double* const wanted = c.p + i + ahead + (i + ahead < m ? 0 : gap);
      UNROLLED for (int j = 0; j < W; ++j) {
        for (int r = 0; r < H; r += 8) __builtin_prefetch(wanted + r + j * c.ld);
      }
      UNROLLED for (int r = 0; r < H; r += 2 * L) update(i + r, W, WholeVectors{});
    }
    SINGLY for (; i + 2 * L <= m; i += 2 * L) update(i, columns, WholeVectors{});
    SINGLY for (int end = 0; end < 2; ++end) {
      if (const idx rows = end ? m - i : lead) update(end ? i : 0, columns, FirstRows{rows});
    }
  }
}

// The same for few rows: up to eight of them stay in the lanes, and the columns go by. An element becomes
// value(old, x, y), with x(l) and y(l) its row and its column at step l. Rows that fill no vector go with
// some of their neighbours, which costs less than a narrower vector: both write the same. They are all rows
// of this call, since another thread may be writing to those around it.
template <int K, class Value>
INLINE void update_few_rows(idx m, idx n, CMat a, Lines b, DMat c, Value value) {
  constexpr idx near = 128;  // columns that stay in the first cache
  const idx column = b.across ? 1 : b.ld, step = b.across ? b.ld : 1;
  for (idx from = 0; from < n; from += near) {
    const double* const values = b.from(from, 0).p;
    const idx columns = min(n - from, near);
    Panels<Panel{8}, Panel{8, 5}, Panel{4}, Panel{4, 3}, Panel{2}, Panel{1}>::each(
        m, [&]<Panel P>(idx i, idx rows) {
          constexpr int L = min(P.least < P.width ? P.width / 2 : P.width, Set::lanes), R = P.width / L;
          idx at[R];
          V<L> x[R][K];
          UNROLLED for (int r = 0; r < R; ++r) {
            at[r] = min(r * L, rows - L);
            for (int l = 0; l < K; ++l) x[r][l] = load<L>(&a(i + 1 + at[r], l + 1));
          }
          double* to = &c(i + 1, from + 1);
          const double* next = values;
          SINGLY for (idx j = 0; j < columns; ++j, to += c.ld, next += column) {
            const auto y = [=](int l) INLINED { return next[l * step]; };
            V<L> sum[R];
            UNROLLED for (int r = 0; r < R; ++r) sum[r] = value(load<L>(to + at[r]), x[r], y);
            UNROLLED for (int r = 0; r < R; ++r) store<L>(to + at[r], sum[r]);
          }
        });
  }
}

template <int K, class Start, class Finish>
[[gnu::noinline]] void shallow_few_rows(idx m, idx n, CMat a, const Factor& b, DMat c, Start start,
                                        Finish finish) {
  const auto with = [&](auto factor) INLINED {
    update_few_rows<K>(m, n, a, b.lines, c, [=]<class T>(T old, const T(&x)[K], auto y) INLINED {
      T sum = start(old);
      for (int l = 0; l < K; ++l) sum = madd(x[l], factor(splat<sizeof(T) / 8>(y(l))), sum);
      return finish(old, sum);
    });
  };
  if (b.factor == 1) with([](auto y) { return y; });
  else with([of = b.factor](auto y) { return of * y; });
}

template <int K>
[[gnu::noinline]] void shallow_product(const BlockedCall& g) {
  constexpr idx room = 8192, most = min<idx>(2048, room / K / 8 * 8);
  double* const copy = ON_STACK(K * round_up(min(g.m, most), 8) + 8);
  const auto [beta, factor, chained, zero] = g.into;
  for (idx i = 0; i < g.m; i += most) {
    const DMat c = g.c.from(i + 1, 1);
    const idx m = min(g.m - i, most), lead = lead_for_speed(m, c.p);
    const DMat a{copy + 8 - lead, round_up(m, 8)};
    SINGLY for (int l = 0; l < K; ++l) {
      const CVec step{g.a.lines.from(i, l).p, g.a.lines.across ? 1 : g.a.lines.ld};
      for (idx r = 1; r <= m; ++r) a(r, l + 1) = g.a.factor * step(r);
    }
    const auto with = [&](auto start, auto finish) INLINED {
      if (g.m < 32 && g.n >= 32) shallow_few_rows<K>(m, g.n, a, g.b, c, start, finish);
      else update_shallow<K>(m, g.n, lead, a, g.b, c, start, finish);
    };
    const auto from_zero = []<class T>(T) { return T{}; };
    if (beta == 0)
      with(from_zero, [=, zero = chained ? -0.0 : zero](auto, auto sum) { return zero + factor * sum; });
    else if (chained) with([=](auto old) { return beta * old; }, [](auto, auto sum) { return sum; });
    else if (beta == 1 && factor == 1) with(from_zero, [](auto old, auto sum) { return old + sum; });
    else if (!Set::fused && beta == 1)
      with(from_zero, [=](auto old, auto sum) { return old + factor * sum; });
    else with(from_zero, [=](auto old, auto sum) { return beta * old + factor * sum; });
  }
}

// For 1 to shallow_depth steps.
template <int K = shallow_depth>
INLINE void multiply_shallow(const BlockedCall& g) {
  if constexpr (K == 1)
    if (g.m == 1 && g.n > 1 && g.c.ld == 1)  // a row whose elements lie side by side is as good as a column
      return shallow_product<1>({g.n, 1, 1, g.b, g.a, g.into, {g.c.p, g.n}});
  if constexpr (K > 1)
    if (g.k < K) return multiply_shallow<K - 1>(g);
  shallow_product<K>(g);
}

}  // namespace
