// Solves and products of any size on the caller's arrays, without work memory: for what the tiles leave over,
// for subnormal diagonals, and for the time when there is no memory.
//
// Their orders are those of the textbook loops, which run down the columns of A. From the left that is one
// term after the other for A, and a dot product for A'. From the right it is one term after the other.
#pragma once

#include "blas/kernel/common/level3/tri_block.hpp"

namespace {

namespace tri {

using Dot = TriFacts::Dot;

// From the right, the terms of A come by rising index; those of A' as a solve finds them, and as a product
// leaves them behind. True: that is from position 0 towards the diagonal.
template <Job job>
INLINE bool towards_diagonal(const Block& t) {
  return !t.left && !t.transposed ? t.rising : job == Job::solve;
}

// --- the lanes across the right-hand sides ---

// sum + factor a(p, q) x[q] for all q before p, one after the other.
template <class X>
INLINE auto chain(const Block& t, X x, idx p, double factor, bool towards, V<X::lanes> sum) {
  const idx step = towards ? 1 : -1;
#pragma clang loop unroll(disable)
  for (idx k = 0, q = towards ? 0 : p - 1; k < p; ++k, q += step)
    sum = madd(splat<X::lanes>(factor * t.a(p, q)), x[q], sum);
  return sum;
}

template <int Sign, int H>
INLINE V<H> short_dot(const Block& t, Strip<H> x, idx p, V<H> start) {
  const auto term = [&](idx k, V<H> sum) {
    const idx q = t.rising ? k : p - 1 - k;
    return madd<Dot::fused>(splat<H>(Sign * t.a(p, q)), x[q], sum);
  };
  return Dot::few<Sign>(p, term, start);
}

// Eight sums in flight: two units, four cycles each.
constexpr int chain_width = 8 * W;

void solve_rows(const Block& __restrict t, bool divide) {
  const bool towards = towards_diagonal<Job::solve>(t);
  each_strip_of_rows<chain_width>(t, [&](auto x) {
    for (idx p = 0; p < t.order; ++p) {
      const auto rest = chain(t, x, p, -1, towards, x[p]);
      x.set(p, t.unit ? rest : divide ? rest / t.a(p, p) : rest * (1 / t.a(p, p)));
    }
  });
}

void multiply_rows(const Block& __restrict t, double alpha) {
  const bool towards = towards_diagonal<Job::multiply>(t);
  each_strip_of_rows<chain_width>(t, [&](auto x) {
    for (idx p = t.order; p-- > 0;) x.set(p, chain(t, x, p, alpha, towards, x[p] * (alpha * t.own(p))));
  });
}

// Many short columns: the corner that the tiles leave over.
INLINE bool short_columns(const Block& t) {
  return t.order <= min(Dot::few_terms, short_column) && t.count > 2;
}

template <int H>
INLINE void solve_short_columns(const Block& t, Strip<H> x) {
  for (idx p = 0; p < t.order; ++p) {
    const V<H> rest = t.transposed ? short_dot<-1>(t, x, p, x[p]) : chain(t, x, p, -1, true, x[p]);
    x.set(p, t.unit ? rest : rest / t.a(p, p));
  }
}
void solve_short_columns(const Block& __restrict t) {
  each_strip_of_columns<4 * W>(t, 0, [&](auto x) { solve_short_columns(t, x); });
}

template <bool skips_zeros>
void multiply_short_columns(const Block& __restrict t) {
  each_strip_of_columns<4 * W>(t, 0, [&]<int H>(Strip<H> x) {
    for (idx p = t.order; p-- > 0;) {
      V<H> sum = x[p] * t.own(p);
      if (t.transposed) {
        sum = short_dot<1>(t, x, p, sum);
      } else if (!skips_zeros) {
        sum = chain(t, x, p, 1, false, sum);
      } else {
        sum = x[p] == 0 ? x[p] : sum;
        for (idx q = p; q-- > 0;) sum = x[q] == 0 ? sum : madd(splat<H>(t.a(p, q)), x[q], sum);
      }
      x.set(p, sum);
    }
  });
}

// --- the lanes along a column of B ---

// f(p, column) for the positions in their turn. Several columns go together: they share A's column, and each
// waits less for its own last result.
template <Job job, class F>
INLINE void each_position(const Block& t, F f) {
  constexpr idx together = 8;
  for (idx first = 0; first < t.count; first += together)
    for (idx k = 0; k < t.order; ++k)
      for (idx r = first; r < min(first + together, t.count); ++r)
        f(job == Job::solve ? k : t.order - 1 - k, r);
}

// The positions after q take `factor` times their coefficient of q.
INLINE void serve(const Block& t, idx q, idx r, double factor) {
  const idx n = t.order - 1 - q;
  if (n == 0) return;
  const idx p = t.lowest(q + 1, n);
  const double* const a = &t.a(p, q);
  double* const x = &t.b(p, r);
  // The vectors keep their places from one q to the next, so each is read as it was written.
  const idx odd = n % W, whole = t.rising ? odd : 0;
  for (idx i = t.rising ? 0 : n - odd, end = i + odd; i < end; ++i) x[i] = madd(factor, a[i], x[i]);
  for (idx i = whole; i < whole + n - odd; i += W)
    store<W>(x + i, madd(splat<W>(factor), load<W>(a + i), load<W>(x + i)));
}

template <int Sign>
INLINE double dot(const Block& t, idx p, idx r, double start) {
  const idx q = p > 0 ? t.lowest(0, p) : 0;
  return Dot::sum<Sign>(p, Column{&t.a(p, q)}, Column{&t.b(q, r)}, start);
}

void solve_columns(const Block& __restrict t) {
  each_position<Job::solve>(t, [&](idx p, idx r) {
    const double rest = t.transposed ? dot<-1>(t, p, r, t.b(p, r)) : t.b(p, r);
    const double x = t.b(p, r) = t.unit ? rest : rest / t.a(p, p);
    if (!t.transposed) serve(t, p, r, -x);
  });
}

template <bool skips_zeros>
void multiply_columns(const Block& __restrict t, double alpha) {
  each_position<Job::multiply>(t, [&](idx p, idx r) {
    double& x = t.b(p, r);
    if (t.transposed) {
      x = alpha * dot<1>(t, p, r, x * t.own(p));
    } else if (!skips_zeros || x != 0) {
      serve(t, p, r, alpha * x);
      x = alpha * x * t.own(p);
    }
  });
}

// --- either side ---

// From the left a solve always divides.
void solve_unblocked(const Block& t, bool divide_right) {
  if (!t.left) solve_rows(t, divide_right);
  else if (short_columns(t)) solve_short_columns(t);
  else solve_columns(t);
}

template <bool skips_zeros>
void multiply_unblocked(const Block& t, double alpha) {
  if (!t.left) multiply_rows(t, alpha);
  else if (short_columns(t) && alpha == 1) multiply_short_columns<skips_zeros>(t);
  else multiply_columns<skips_zeros>(t, alpha);
}

}  // namespace tri

}  // namespace
