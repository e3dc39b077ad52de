// Reflectors of small order for one processor. How their sums are grouped and fused is part of a set's
// result.
#include "lapack_ps/reflectors.hpp"
#include "blas/drivers.hpp"
#include "blas/kernel/kernels.hpp"
#include "lapack_ps/common/entrywise.hpp"

namespace {

constexpr int largest_order = 10;

// v'c for order K. `Rest` picks the groupings for what whole vectors leave over.
template <int K, bool Rest, class T>
INLINE T product(const T* v, const T* c) {
  const auto plus = [&](T sum, int i) INLINED { return madd(v[i - 1], c[i - 1], sum); };
  const auto two = [&](int rounded, int fused)
                       INLINED { return plus(v[rounded - 1] * c[rounded - 1], fused); };
  if constexpr (Rest && K == 4) return two(4, 1) + two(3, 2);
  else if constexpr (Rest && K == 6) return plus(two(6, 4), 1) + plus(two(5, 3), 2);
  else if constexpr (Rest && K == 7) return (two(4, 6) + two(5, 7)) + plus(two(2, 1), 3);
  else if constexpr (Rest && K == 8) return (two(2, 3) + two(1, 4)) + (two(5, 7) + two(6, 8));
  else if constexpr (Rest && K == 9) return plus(two(1, 4) + two(3, 5), 2) + (two(6, 8) + two(7, 9));
  else if constexpr (Rest && K == 10) return ((two(3, 5) + two(4, 6)) + (two(7, 9) + two(8, 10))) + two(2, 1);
  else if constexpr (Set::fused && K == 7) return (two(6, 4) + two(7, 5)) + plus(two(3, 2), 1);
  else if constexpr (Set::fused && K == 8) return (two(3, 1) + two(4, 2)) + (two(7, 5) + two(8, 6));
  else if constexpr (Set::fused && K == 9) return plus(two(4, 1) + two(5, 3), 2) + (two(8, 6) + two(9, 7));
  else if constexpr (Set::fused && K == 10)
    return ((two(5, 3) + two(6, 4)) + (two(9, 7) + two(10, 8))) + two(2, 1);
  else {
    T sum = two(2, 1);
#pragma clang loop unroll(full)
    for (int i = 3; i <= K; ++i) sum = plus(sum, i);
    return sum;
  }
}

// Entry i of L neighbouring columns (from the left) or rows (from the right), from number j on; both from 0.
template <Side S, int L>
INLINE V<L> get(DMat c, int i, idx j) {
  if constexpr (S == Right || L == 1) {
    return load<L>(S == Left ? &c(i + 1, j + 1) : &c(j + 1, i + 1));
  } else {
    V<L> entries;
    for (int l = 0; l < L; ++l) entries[l] = c(i + 1, j + l + 1);
    return entries;
  }
}
template <Side S, int L>
INLINE void put(DMat c, int i, idx j, V<L> entries) {
  if constexpr (S == Right || L == 1) store<L>(S == Left ? &c(i + 1, j + 1) : &c(j + 1, i + 1), entries);
  else
    for (int l = 0; l < L; ++l) c(i + 1, j + l + 1) = entries[l];
}

template <Side S, int K>
void of_order(idx length, CArray given, double tau, DMat c) {
  double v[K], t[K];
  for (int i = 0; i < K; ++i) v[i] = given(i + 1), t[i] = tau * v[i];
  entrywise(length, [&]<int L>(idx j) INLINED {
    if constexpr (K == 1) {
      put<S, L>(c, 0, j, madd(-t[0], v[0], 1.0) * get<S, L>(c, 0, j));
    } else {
      V<L> factors[K], entries[K];
#pragma clang loop unroll(full)
      for (int i = 0; i < K; ++i) factors[i] = splat<L>(v[i]), entries[i] = get<S, L>(c, i, j);
      constexpr bool rest = rest_differs && L == 1;
      const V<L> sum = product<K, rest>(factors, entries);
#pragma clang loop unroll(full)
      for (int i = 0; i < K; ++i) put<S, L>(c, i, j, madd(splat<L>(-t[i]), sum, entries[i]));
    }
  });
}

template <Side S, int... K>
INLINE void straight(idx order, idx length, CArray v, double tau, DMat c, Indices<int, K...>) {
  (void)((order == K + 1 && (of_order<S, K + 1>(length, v, tau, c), true)) || ...);
}

void dlarfx(Side side, idx m, idx n, CArray v, double tau, DMat c, DArray work) {
  if (tau == 0 || m <= 0 || n <= 0) return;
  constexpr __make_integer_seq<Indices, int, largest_order> orders{};
  if (side == Left && m <= largest_order) return straight<Left>(m, n, v, tau, c, orders);
  if (side == Right && n <= largest_order) return straight<Right>(n, m, v, tau, c, orders);
  blas::dgemv(side == Left ? Trans : NoTrans, m, n, 1, c, v, 0, work);
  if (side == Left) blas::dger(m, n, -tau, v, work, c);
  else blas::dger(m, n, -tau, work, v, c);
}

void drot2(idx n, DVec x, DVec y, double tau, double v2) {
  entrywise(n, [&]<int L>(idx i) INLINED {
    const V<L> first = load<L>(x.p + i), second = load<L>(y.p + i);
    const V<L> sum = madd(splat<L>(v2), second, first), s = sum * tau;
    store<L>(x.p + i, rest_differs && L == 1 ? first - s : madd(-sum, splat<L>(tau), first));
    store<L>(y.p + i, madd(-s, splat<L>(v2), second));
  });
}

// No set fuses here.
void drot3(idx n, DVec x, DVec y, DVec z, double tau, double v2, double v3) {
  entrywise(n, [&]<int L>(idx i) INLINED {
    const V<L> first = load<L>(x.p + i), second = load<L>(y.p + i), third = load<L>(z.p + i);
    const V<L> s = ((v2 * second + first) + v3 * third) * tau;
    store<L>(x.p + i, first - s);
    store<L>(y.p + i, second - v2 * s);
    store<L>(z.p + i, third - v3 * s);
  });
}

}  // namespace

constinit const lapack::ps::SmallReflectors lapack::ps::SET::reflectors{
    .dlarfx = ::dlarfx, .drot2 = ::drot2, .drot3 = ::drot3};
