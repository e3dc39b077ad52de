// The dot products of dots.hpp for a few rows or a few columns, where the time goes into reading the large
// operand.
#pragma once

#include "blas/kernel/common/gemm/dots.hpp"
#include "blas/kernel/common/gemm/streamed.hpp"

namespace {

// --- both operands run along the depth ---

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

// K lines of the large operand, from line i on and Apart lines from each other, meet lines of the small one
// from j on in one pass, each in an order of its own. The depth is at least 16.
template <int K, int Apart, class... O>
[[gnu::noinline]] void put_lines(const GemmCall& g, idx i, idx j, idx lead) {
  constexpr int L = Set::lanes, round = max(4 * L, 16);  // whole blocks of every order
  const bool tall = g.m > g.n;
  const CMat large = tall ? g.a : g.b, small = tall ? g.b : g.a;
  const double* const x = &large(1, i + 1);
  const idx k = g.k, ld = Apart * large.ld, ahead = min<idx>(k, 1024 / K), gap = K * ld - k;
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
        put_dot(g, tall ? i + q * Apart : j, tall ? j : i + q * Apart, sum);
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
    if (last == 3 && tall) put_lines<4, 1, SharedDot, SharedDot, SharedDot>(g, i, few - 3, lead);
    if (last == 3 && !tall) put_lines<4, 1, SharedDot, SharedDot, PairedDots>(g, i, few - 3, lead);
    for (idx j = 0; j < few - last; j += 2) put_lines<4, 1, SharedDot, SharedDot>(g, i, j, lead);
    if (last == 1 && tall) put_lines<4, 1, SharedDot>(g, i, few - 1, last_lead);
    if (last == 1 && !tall) put_lines<4, 1, PairedDots>(g, i, few - 1, last_lead);
  }
  dots_of_column_pairs(tall ? g.rows(whole, many - whole) : g.columns(whole, many - whole));
}

// Up to three rows of dots_of_single_columns. Every other column of B lies alike.
void few_rows_along(const GemmCall& g) {
  const idx whole = round_down(g.n, 4);
  for (idx j = 0; j < whole; j += j % 2 ? 3 : 1) {
    const idx lead = sse_lead(&g.b(1, j + 1));
    if (g.m >= 2) put_lines<2, 2, FirstDot, SecondDot>(g, j, 0, lead);
    if (g.m % 2) put_lines<2, 2, LoneDot>(g, j, g.m - 1, lead);
  }
  dots_of_single_columns(g.columns(whole, g.n - whole));
}

// --- B is transposed ---

// As dots_in_groups.
[[maybe_unused]] void few_dots_in_groups(const GemmCall& g) {
  if constexpr (last_column_parts == 2)  // then it can share the pass of a pair
    if (g.n == 3) return ThinProduct::multiply<ThinOrder{2, 4, 8, 32}>(as_dots(g), g.k);
  const GemmCall pairs = g.columns(0, round_down(g.n, 2));
  if (!is_thin(pairs)) return dots_in_groups(g);
  ThinProduct::multiply<groups_of_four>(as_dots(pairs), g.k);
  if (pairs.n < g.n) dots_in_groups(g.columns(pairs.n, 1));
}

// sum[j] goes on with the steps from, from + apart, ... before `end` of the first row and column j.
[[gnu::noinline]] void add_to_row(const GemmCall& g, idx from, idx end, idx apart, double* sum) {
  const auto take = [&]<int Steps>() INLINED {
    for (; from + (Steps - 1) * apart < end; from += Steps * apart) {
      Run<const double> step[Steps];
      double factor[Steps];
      for (int q = 0; q < Steps; ++q)
        step[q] = {&g.b(1, from + q * apart + 1)}, factor[q] = g.a.p[from + q * apart];
      // Behind these come more steps of this sum, or else those of the next one.
      const idx next = from + Steps * apart < end ? Steps * apart : 1;
      add_columns<Chain>(g.n, step, factor, Run<double>{sum}, next * g.b.ld - g.n);
    }
  };
  take.template operator()<8>(), take.template operator()<1>();
}

// One row of C in the order O, for up to `most` columns: these lie in the lanes, the partial sums in memory.
template <class O>
class RowOfDots {
 public:
  static constexpr idx parts = O::lanes * O::vectors(0), most = 1024 / Set::lanes;

  INLINE RowOfDots(const GemmCall& row, idx lead) : g_(row) {
    for (auto& sums : part_) __builtin_memset(sums, 0, 8 * g_.n);
    if (g_.k < lead + O::block) return;
    whole_ = lead + round_down(g_.k - lead, O::block), done_ = lead;
    add_to_row(g_, 0, lead, 1, part_[0]);
  }
  // Up to `steps` more, a multiple of the order's block. False: the whole blocks were through.
  INLINE bool go_on(idx steps) {
    const idx from = done_;
    done_ = min(from + steps, whole_);
    for (idx p = 0; p < parts; ++p) add_to_row(g_, from + p, done_, parts, part_[p]);
    return from < whole_;
  }
  INLINE void finish() {
    const auto join = [&](idx p, idx q) {
      for (idx j = 0; j < g_.n; ++j) part_[p][j] += part_[q][j];
    };
    for (idx apart = O::lanes; apart < parts; apart *= 2)
      for (idx p = 0; p < parts; ++p)
        if (p % (2 * apart) < O::lanes) join(p, p + apart);
    for (idx apart = O::lanes / 2; apart > 0; apart /= 2)
      for (idx p = 0; p < apart; ++p) join(p, p + apart);
    add_to_row(g_, whole_, g_.k, 1, part_[0]);
    for (idx j = 0; j < g_.n; ++j) put_dot(g_, 0, j, part_[0][j]);
  }

 private:
  GemmCall g_;
  idx whole_ = 0, done_ = 0;
  alignas(64) double part_[parts][most];
};

// Up to three rows of dots_of_single_columns, with a beta. A pair takes turns, while B is near.
void few_rows_across(const GemmCall& whole) {
  constexpr idx most = RowOfDots<LoneDot>::most;
  for (idx from = 0; from < whole.n; from += most) {
    const GemmCall g = whole.columns(from, min(whole.n - from, most));
    if (g.m >= 2) {
      RowOfDots<FirstDot> first(g.rows(0, 1), lead_of_row(g, 1));
      RowOfDots<SecondDot> second(g.rows(1, 1), lead_of_row(g, 1));
      while (first.go_on(32)) second.go_on(32);
      first.finish();
      second.finish();
    }
    if (g.m % 2) {
      RowOfDots<LoneDot> last(g.rows(g.m - 1, 1), lead_of_row(g, g.m - 1));
      last.go_on(g.k);
      last.finish();
    }
  }
}

}  // namespace
