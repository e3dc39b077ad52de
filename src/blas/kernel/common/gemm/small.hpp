// Products of up to 10 x 10 x 10 that are added to C: each element is one expression, different for each
// depth.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace {

// The K products a(l) b(l) of L rows with one column.
template <int K, int L>
struct Terms {
  const V<L>* a;
  const double* b;
  idx step;

  INLINE V<L> operator()(int l) const { return a[l - 1] * b[(l - 1) * step]; }
  INLINE V<L> operator()(int l, V<L> sum) const { return madd(a[l - 1], splat<L>(b[(l - 1) * step]), sum); }
};

// The sum of the terms. `last(l)` begins it: with product l alone, or with what C holds added to it.
template <int K, int L, class Last>
INLINE V<L> small_sum(Terms<K, L> f, Last last, bool onto_c) {
  if constexpr (K <= 5) {
    if (!onto_c) {
      V<L> sum = K == 1 ? f(1) : f(1, f(2));
      for (int l = 3; l <= K; ++l) sum = f(l, sum);
      return sum;
    }
    V<L> sum = last(1);
    for (int l = 2; l <= K; ++l) sum = f(l, sum);
    return sum;
  } else if constexpr (K == 6) {
    if (!onto_c) return f(6, f(5, f(4, f(3, f(1, f(2))))));
    return f(1, f(3, f(5))) + f(2, f(4, last(6)));
  } else if constexpr (K == 7) {
    return (f(4, last(6)) + f(5, f(7))) + f(1, f(2, f(3)));
  } else if constexpr (K == 8) {
    return (f(1, f(3)) + f(2, f(4))) + (f(5, last(7)) + f(6, f(8)));
  } else if constexpr (K == 9) {
    const V<L> rest = onto_c ? f(1, f(2, f(4)) + f(3, f(5))) : f(2, f(1, f(4)) + f(3, f(5)));
    return (f(6, last(8)) + f(7, f(9))) + rest;
  } else {
    return ((f(3, f(5)) + f(4, f(6))) + (f(7, last(9)) + f(8, f(10)))) + f(1, f(2));
  }
}

template <int K>
void add_small(idx m, idx n, double alpha, Lines a, Lines b, DMat c) {
  const idx step = b.across ? b.ld : 1;
  Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>::each(m, [&]<Panel P>(idx i, idx) {
    constexpr int L = P.width;
    V<L> rows[K];
    if (a.across) {
      for (int l = 0; l < K; ++l) rows[l] = load<L>(a.p + i + l * a.ld);
    } else {
      alignas(64) double packed[K * L];
      pack_lines<L>(K, a.from(i, 0), packed, L, [](auto v) { return v; });
      __builtin_memcpy(rows, packed, sizeof rows);
    }
    for (idx j = 0; j < n; ++j) {
      const Terms<K, L> f{rows, b.from(j, 0).p, step};
      double* to = &c(i + 1, j + 1);
      const V<L> old = load<L>(to);
      if (alpha == 1) store<L>(to, small_sum<K, L>(f, [&](int l) { return f(l, old); }, true));
      else if (K == 1) store<L>(to, madd(rows[0], splat<L>(alpha * *f.b), old));
      else store<L>(to, madd(V<L>{} + alpha, small_sum<K, L>(f, [&](int l) { return f(l); }, false), old));
    }
  });
}

INLINE bool added_small(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  if (m > 10 || n > 10 || k < 1 || k > 10 || beta != 1) return false;
  constexpr void (*add[])(idx, idx, double, Lines, Lines, DMat){
      add_small<1>, add_small<2>, add_small<3>, add_small<4>, add_small<5>,
      add_small<6>, add_small<7>, add_small<8>, add_small<9>, add_small<10>};
  if (alpha != 0) add[k - 1](m, n, alpha, {a.p, a.ld, ta == NoTrans}, {b.p, b.ld, tb != NoTrans}, c);
  return true;
}

}  // namespace
