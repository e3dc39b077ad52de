// Sturm counts for one processor, a point in each lane.
#include "lapack_ps/sturm.hpp"
#include "blas/kernel/common/lanes.hpp"

#define EACH(r) _Pragma("clang loop unroll(full)") for (int r = 0; r < R; ++r)

namespace {

constexpr int W = Set::lanes;
using Mask = decltype(V<W>{} < V<W>{});  // -1 in the lanes where it holds

// Calls count(x, negative) on R vectors of points at a time. Four divisions on their way keep the divider
// busy.
template <int R = 4, class Count>
INLINE void in_vectors(idx points, const double* x, idx* counts, Count count) {
  for (; points > R / 2 * W; points -= R * W, x += R * W, counts += R * W) {
    V<W> lanes[R];
    Mask negative[R]{};
    for (int i = 0; i < R * W; ++i) lanes[i / W][i % W] = x[i < points ? i : 0];
    count(lanes, negative);
    for (int i = 0; i < R * W; ++i)
      if (i < points) counts[i] = -negative[i / W][i % W];
  }
  if constexpr (R > 1) in_vectors<R / 2>(points, x, counts, count);
}

void count_guarded(idx n, CArray d, CArray e2, double pivmin, double zero, STURM_POINTS) {
  in_vectors(points, x, counts, [&]<int R>(const V<W>(&x)[R], Mask* negative) INLINED {
    const V<W> most = splat<W>(-pivmin);
    V<W> t[R];
    const auto take = [&](int r, V<W> pivot) INLINED {
      const Mask counts = pivot <= zero;
      negative[r] += counts;
      t[r] = counts ? (pivot < most ? pivot : most) : pivot;
    };
    EACH(r) take(r, d(1) - x[r]);
    for (idx j = 2; j <= n; ++j) EACH(r) take(r, d(j) - e2(j - 1) / t[r] - x[r]);
  });
}

void count_plain(idx n, CArray d, CArray e2, STURM_POINTS) {
  in_vectors(points, x, counts, [&]<int R>(const V<W>(&x)[R], Mask* negative) INLINED {
    V<W> t[R];
    EACH(r) t[r] = d(1) - x[r], negative[r] += t[r] < 0;
    for (idx j = 2; j <= n; ++j) EACH(r) t[r] = d(j) - x[r] - e2(j - 1) / t[r], negative[r] += t[r] < 0;
  });
}

// The stationary qd transform from the top and the progressive one from the bottom. After a zero pivot comes
// an infinite one, and their quotient inf / inf stands for 1. Returns whether a NaN remains.
template <bool Guarded, int R>
INLINE bool twisted(idx n, CArray d, CArray lld, idx twist, const V<W> (&x)[R], Mask* negative) {
  const auto row = [&](V<W>(&t)[R], double plus, double times) INLINED {
    EACH(r) {
      const V<W> pivot = plus + t[r], quotient = t[r] / pivot;
      negative[r] += pivot < 0;
      t[r] = (!Guarded ? quotient : quotient != quotient ? splat<W>(1) : quotient) * times - x[r];
    }
  };
  V<W> s[R], p[R];
  EACH(r) s[r] = -x[r], p[r] = d(n) - x[r], negative[r] = Mask{};
  for (idx j = 1; j < twist; ++j) row(s, d(j), lld(j));
  for (idx j = n - 1; j >= twist; --j) row(p, lld(j), d(j));
  Mask nan{};
  EACH(r) negative[r] += (s[r] + x[r]) + p[r] < 0, nan |= (s[r] != s[r]) | (p[r] != p[r]);
  return __builtin_reduce_or(nan);
}

void count_factored(idx n, CArray d, CArray lld, idx twist, STURM_POINTS) {
  in_vectors(points, x, counts, [&]<int R>(const V<W>(&x)[R], Mask* negative) INLINED {
    if (twisted<false>(n, d, lld, twist, x, negative)) twisted<true>(n, d, lld, twist, x, negative);
  });
}

}  // namespace

constinit const lapack::ps::Sturm lapack::ps::SET::sturm{
    .count_guarded = ::count_guarded, .count_plain = ::count_plain, .count_factored = ::count_factored};
