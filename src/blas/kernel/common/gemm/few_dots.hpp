// The dot products of dots.hpp for a few rows or a few columns, where the time goes into reading the large
// operand.
#pragma once

#include "blas/kernel/common/gemm/dots.hpp"

namespace {

// K lines of the large operand x against one line y of the small one, in the order O.
template <class O, int K>
struct LineSums {
  static constexpr int L = O::lanes;
  const double* y = nullptr;
  V<L> from_y{};  // at the steps that come next
  Partial<L, O::vectors(0)> part[K]{};

  // Vector e of a block.
  INLINE void add(int e, int q, V<L> x) {
    V<L>& sum = part[q].sum[e % O::vectors(q)];
    sum = madd(x, from_y, sum);
    asm volatile("" : "+v"(sum));  // as in the tiles
  }
  // Line q goes on alone from step l.
  INLINE double finish(int q, const double* x, idx l, idx k, bool has_blocks) {
    SINGLY for (; has_blocks && l + O::block <= k; l += O::block) {
      UNROLLED for (int e = 0; e < O::block / L; ++e) {
        from_y = load<L>(y + l + e * L);
        add(e, q, load<L>(x + l + e * L));
      }
    }
    double sum = part[q].joined(O::vectors(q));
    SINGLY for (; l < k; ++l) sum = madd(x[l], y[l], sum);
    return sum;
  }
};

// K lines of the large operand, from line i on, meet lines of the small one
// from j on in one pass, each in an order of its own. The depth is at least 16.
template <int K, class... O>
[[gnu::noinline]] void put_lines(const GemmCall& g, idx i, idx j, idx lead) {
  constexpr int L = Set::lanes, round = max(4 * L, 16);  // whole blocks of every order
  const bool tall = g.m > g.n;
  const CMat large = tall ? g.a : g.b, small = tall ? g.b : g.a;
  const double* const x = &large(1, i + 1);
  const idx k = g.k, ld = large.ld, ahead = min<idx>(k, 1024 / K), gap = K * ld - k;
  [&](LineSums<O, K>... sums) INLINED {
    idx next = j;
    ((sums.y = &small(1, ++next)), ...);
    idx l = 0;  // a lead is 0 or 1, or off the grid and longer than any line
    if (lead == 1) {
      const auto start = [&](auto& line) INLINED {
        for (int q = 0; q < K; ++q) line.part[q].start(madd(x[q * ld], *line.y, 0.0));
      };
      (start(sums), ...);
      l = 1;
    }
    SINGLY for (; lead <= 1 && l + round <= k; l += round) {
      const double* const wanted = x + l + ahead + (l + ahead < k ? 0 : gap);
      UNROLLED for (int e = 0; e < round / L; ++e) {
        ((sums.from_y = load<L>(sums.y + l + e * L)), ...);
        UNROLLED for (int q = 0; q < K; ++q) {
          if (e * L % 8 == 0) __builtin_prefetch(wanted + e * L + q * ld);
          const V<L> values = load<L>(x + l + e * L + q * ld);
          (sums.add(e, q, values), ...);
        }
      }
    }
    const auto put = [&](auto& line) INLINED {
      UNROLLED for (int q = 0; q < K; ++q) {
        const double sum = line.finish(q, x + q * ld, l, k, lead <= 1);
        put_dot(g, tall ? i + q : j, tall ? j : i + q, sum);
      }
      ++j;
    };
    (put(sums), ...);
  }(LineSums<O, K>{}...);
}

// As dots_of_column_pairs.
[[maybe_unused]] void few_dots_of_column_pairs(const GemmCall& g) {
  const bool tall = g.m > g.n;
  const idx few = min(g.m, g.n), many = max(g.m, g.n), whole = round_down(many, 4);
  const idx lead = lead_of_row(g, 1), last_lead = tall ? sse_lead(&g.b(1, few)) : lead_of_row(g, few - 1);
  // An odd last line shares the pass of a pair, but for SSE, which lacks the registers and may need its lead.
  const idx last = few % 2 == 0 ? 0 : few >= 3 && Set::lanes > 2 ? 3 : 1;
  for (idx i = 0; i < whole; i += 4) {
    if (last == 3 && tall) put_lines<4, SharedDot, SharedDot, SharedDot>(g, i, few - 3, lead);
    if (last == 3 && !tall) put_lines<4, SharedDot, SharedDot, PairedDots>(g, i, few - 3, lead);
    for (idx j = 0; j < few - last; j += 2) put_lines<4, SharedDot, SharedDot>(g, i, j, lead);
    if (last == 1 && tall) put_lines<4, SharedDot>(g, i, few - 1, last_lead);
    if (last == 1 && !tall) put_lines<4, PairedDots>(g, i, few - 1, last_lead);
  }
  dots_of_column_pairs(tall ? g.rows(whole, many - whole) : g.columns(whole, many - whole));
}

}  // namespace
