// Products of up to 10 x 10 x 10 that are added to C: each element is one expression, different for each
// depth.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"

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
void add_terms(idx m, idx n, double alpha, const Lines& a, const Lines& b, DMat c) {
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
      else store<L>(to, madd(splat<L>(alpha), small_sum<K, L>(f, [&](int l) { return f(l); }, false), old));
    }
  });
}

// C += alpha op(A) op(B) over 1 to 10 steps.
INLINE void add_small(const GemmCall& g) {
  static constexpr void (*add[])(idx, idx, double, const Lines&, const Lines&, DMat){
      add_terms<1>, add_terms<2>, add_terms<3>, add_terms<4>, add_terms<5>,
      add_terms<6>, add_terms<7>, add_terms<8>, add_terms<9>, add_terms<10>};
  add[g.k - 1](g.m, g.n, g.alpha, rows_of_a(g), columns_of_b(g), g.c);
}

// The sums of direct.hpp, for a product that is done before its blocks would be chosen.
constexpr idx tiny_depth = 16;
void multiply_tiny(const GemmCall& g) {
  const Lines b = columns_of_b(g);
  const idx k = g.k, step = b.across ? b.ld : 1;
  const double beta = g.beta, of_b = g.ta == NoTrans ? g.alpha : 1;
  Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>::each(g.m, [&]<Panel P>(idx i, idx) INLINED {
    constexpr int L = P.width;
    alignas(64) double copy[tiny_depth * L];
    CMat rows{g.a.p + i, g.a.ld};
    if (g.ta != NoTrans) {
      pack_lines<L>(k, rows_of_a(g).from(i, 0), copy, L, [](auto v) { return v; });
      rows = {copy, L};
    }
    for (idx j = 0; j < g.n; ++j) {
      const double* const column = b.from(j, 0).p;
      double* const to = &g.c(i + 1, j + 1);
      const V<L> old = beta == 0 ? V<L>{} : beta * load<L>(to);
      V<L> sum = g.ta == NoTrans ? old : V<L>{};
#pragma clang loop unroll(disable)
      for (idx l = 0; l < k; ++l)
        sum = madd(load<L>(rows.p + l * rows.ld), splat<L>(of_b * column[l * step]), sum);
      store<L>(to, g.ta == NoTrans ? sum : old + g.alpha * sum);
    }
  });
}

// False: this product is not small.
INLINE bool multiplied_small(const GemmCall& g) {
  if (g.m > 10 || g.n > 10 || g.k < 1) return false;
  if (g.k <= 10 && g.beta == 1) {
    if (g.alpha != 0) add_small(g);
    return true;
  }
  const bool tiny = g.alpha != 0 && g.k <= tiny_depth && g.n * g.k * __builtin_popcount(unsigned(g.m)) <= 80;
  if (tiny) multiply_tiny(g);
  return tiny;
}

}  // namespace
