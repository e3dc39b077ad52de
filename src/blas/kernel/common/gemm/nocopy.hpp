// The product of small and thin matrices in the sets with 256-bit vectors, straight from the caller's arrays.
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/streamed.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

// How a finished sum s enters C.
struct Update {
  double alpha, beta;

  template <class T>
  INLINE T operator()(T c, T s) const {
    return madd(s, splat<sizeof(T) / 8>(alpha), beta * c);
  }
};
struct Overwrite {
  double alpha;

  template <class T>
  INLINE T operator()(T, T s) const {
    return alpha * s;
  }
};

struct Add {
  template <class T>
  INLINE T operator()(T c, T s) const {
    return c + s;
  }
};

// A loop over panels of w columns, and in it one over panels of h rows.
using Eights = Panels<Panel{8}, Panel{4}, Panel{2}, Panel{1}>;
using Fours = Panels<Panel{4}, Panel{2}, Panel{1}>;

// C from A op(B) over K steps, for few rows.
template <int K, class Put>
[[gnu::noinline]] void few_rows_in_lanes(const GemmCall& g, Put put) {
  update_few_rows<K>(g.m, g.n, g.a, columns_of_b(g), g.c,
                     [=]<class T>(T old, const T(&x)[K], auto y) INLINED {
                       T sum{};
                       for (int l = 0; l < K; ++l) sum = madd(x[l], splat<sizeof(T) / 8>(y(l)), sum);
                       return put(old, sum);
                     });
}

template <class Put>
void rows_in_lanes(const GemmCall& g, Put put);

// The same for few rows. Not inlined: small products would pay for its registers and its stack.
template <class Put>
[[gnu::noinline]] void wide_in_lanes(const GemmCall& g, Put put) {
  static constexpr void (*add[])(const GemmCall&, Put){
      few_rows_in_lanes<1>, few_rows_in_lanes<2>, few_rows_in_lanes<3>, few_rows_in_lanes<4>,
      few_rows_in_lanes<5>, few_rows_in_lanes<6>, few_rows_in_lanes<7>, few_rows_in_lanes<8>};
  const idx whole = round_down(g.n, 4);  // the others have sums in two chains
  add[g.k - 1](g.columns(0, whole), put);
  rows_in_lanes(g.columns(whole, g.n - whole), put);
}

// C from A op(B): rows in the lanes. Narrow tiles sum even and odd steps apart.
template <class Put>
void rows_in_lanes(const GemmCall& g, Put put) {
  if (g.n >= 16 && g.m < 8 && g.k >= 1 && g.k <= 8) return wide_in_lanes(g, put);
  const Lines b = columns_of_b(g);
  const idx step = b.across ? b.ld : 1, column = b.across ? 1 : b.ld;
  Fours::each(g.n, [&]<Panel Q>(idx j, idx) {
    Eights::each(g.m, [&]<Panel P>(idx i, idx) {
      constexpr int h = P.width, w = Q.width;
      Tile<h, w> t{};
      const double *pa = g.a.p + i, *pb = b.from(j, 0).p;
      constexpr Chains chains = w == 4 || (h == 1 && w == 2) ? Chains{} : Chains{2, 2};
      multiply_in_chains<chains>(t, g.k, pa, g.a.ld, pb, step, column);
      write(t, h, w, g.c.from(i + 1, j + 1), put);
    });
  });
}

// C from A' B': columns in the lanes.
template <class Put>
void columns_in_lanes(const GemmCall& g, Put put) {
  Eights::each(g.n, [&]<Panel Q>(idx j, idx) {
    Fours::each(g.m, [&]<Panel P>(idx i, idx) {
      constexpr int h = Q.width, w = P.width;
      Tile<h, w> t{};
      const double *pa = &g.a(1, i + 1), *pb = g.b.p + j;
      multiply_in_chains<h == 8 ? Chains{} : Chains{2, 2}>(t, g.k, pb, g.b.ld, pa, 1, g.a.ld);
      write_across(t, h, g.c.from(i + 1, j + 1), put);
    });
  });
}

// C from A' B: both run along the depth, and each lane sums every fourth step.
template <int H, int W, class Put>
INLINE void write_dots(idx k, CMat a, CMat b, DMat c, Put put) {
  V<4> sum[W][4]{};
  const auto add = [&](idx l, auto fetch) {
    V<4> x[H];
    for (int i = 0; i < H; ++i) x[i] = fetch(&a(l + 1, i + 1));
    for (int j = 0; j < W; ++j) {
      const V<4> y = fetch(&b(l + 1, j + 1));
      for (int i = 0; i < H; ++i) sum[j][i] = madd(x[i], y, sum[j][i]);
    }
  };
  idx l = 0;
  for (; l + 4 <= k; l += 4) add(l, load<4>);
  if (l < k) add(l, [=](const double* p) { return load_first<4>(p, k - l); });
  Tile<H, W> t;
  for (int j = 0; j < W; ++j) {
    transpose<4>(sum[j]);
    const V<4> dots = (sum[j][0] + sum[j][1]) + (sum[j][2] + sum[j][3]);
    __builtin_memcpy(t.sum[j], &dots, sizeof t.sum[j]);
  }
  write(t, H, W, c, put);
}
template <class Put>
void depth_in_lanes(const GemmCall& g, Put put) {
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  Panels<Panel{2}, Panel{1}>::each(n, [&]<Panel Q>(idx j, idx) {
    Fours::each(m, [&]<Panel P>(idx i, idx) {
      write_dots<P.width, Q.width>(k, a.from(1, i + 1), b.from(1, j + 1), c.from(i + 1, j + 1), put);
    });
  });
}

// C from A B with A of order 6: the sums of this one size have orders of their own, and the columns beyond a
// multiple of four yet others.
template <class Put>
void six_by_six(const GemmCall& g, Put put) {
  const auto add = [&](const GemmCall& part, auto in_order) {
    update_few_rows<6>(
        6, part.n, part.a, columns_of_b(part), part.c, [=]<class T>(T old, const T(&x)[6], auto y) INLINED {
          const auto p = [&](int l) INLINED { return x[l] * y(l); };
          const auto f = [&](int l, T sum) INLINED { return madd(x[l], splat<sizeof(T) / 8>(y(l)), sum); };
          return put(old, in_order(p, f));
        });
  };
  const idx fours = round_down(g.n, 4);
  add(g.columns(0, fours), [](auto p, auto f) INLINED {
    return Set::fused ? f(0, f(2, p(4))) + f(1, f(3, p(5))) : f(5, f(4, f(3, f(2, f(1, p(0))))));
  });
  add(g.columns(fours, g.n - fours), [](auto p, auto f) INLINED {
    return Set::fused ? (f(1, p(4)) + f(3, p(5))) + f(0, p(2)) : f(4, f(2, p(0))) + f(5, f(3, p(1)));
  });
}

// A row whose elements lie side by side is as good as a column.
INLINE bool is_column(const GemmCall& g) {
  return g.m == 1 && g.k == 1 && g.c.ld == 1 && (g.tb != NoTrans || g.b.ld == 1);
}

template <class F>
INLINE void with_put(const GemmCall& g, F f) {
  if (g.beta == 0) f(Overwrite{g.alpha});
  else if (g.alpha == 1 && g.beta == 1) f(Add{});
  else f(Update{g.alpha, g.beta});
}
[[gnu::noinline]] void multiply_column(const GemmCall& g) {
  const GemmCall column{NoTrans, NoTrans, g.n, 1, 1, g.alpha, {g.b.p, g.n}, g.a, g.beta, {g.c.p, g.n}};
  with_put(column, [&](auto put) INLINED { rows_in_lanes(column, put); });
}

INLINE void multiply_in_place(const GemmCall& g) {
  if (is_column(g) && g.n > 1) return multiply_column(g);
  with_put(g, [&](auto put) INLINED {
    if (g.ta == NoTrans && g.tb == NoTrans && g.m == 6 && g.k == 6) six_by_six(g, put);
    else if (g.ta == NoTrans) rows_in_lanes(g, put);
    else if (g.tb == NoTrans) depth_in_lanes(g, put);
    else columns_in_lanes(g, put);
  });
}

// Whether packing would cost more than it saves. Facts::narrow is the m n / (m + n) up to which a product is
// narrow, Facts::tall the rows from which packing pays even then.
template <class Facts>
INLINE bool packing_pays(const GemmCall& g) {
  if (g.k > 128) return true;
  if (g.m * g.n < (Facts::narrow + 1) * (g.m + g.n)) return g.m > Facts::tall && (g.n > 3 || g.k > 3);
  return g.k > 6 || g.m > 40 || g.n > 40 || (g.ta != NoTrans && g.tb == NoTrans);
}

// Few rows fill no vectors. Where each element is one chain, in whole fours of the columns, these go into the
// lanes instead.
INLINE bool streams_few_rows(const GemmCall& g) {
  if (g.n < 32 || g.m > 11 || g.m == 8 || g.ta != NoTrans) return false;
  const bool nearly_full = g.m == 4 || g.m > 8;  // the vectors; then only many steps pay
  return g.k >= (nearly_full ? 64 : 16) && (g.alpha == 1 || g.alpha == -1);
}
[[gnu::noinline]] void stream_few_rows(const GemmCall& g) {
  const idx fours = round_down(g.n, 4);
  ThinProduct::multiply<one_chain>(as_dots(g.columns(0, fours)), g.k);
  if (fours < g.n) multiply_in_place(g.columns(fours, g.n - fours));
}

// A product that reads its operands in place. False: it is for the packed product.
template <class Facts>
INLINE bool multiplied_in_place(const GemmCall& g) {
  if (adds_nothing(g) || packing_pays<Facts>(g)) return false;
  if (streams_few_rows(g)) stream_few_rows(g);
  else multiply_in_place(g);
  return true;
}

}  // namespace
