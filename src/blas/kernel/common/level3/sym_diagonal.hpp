// The smallest diagonal blocks of a symmetric update of rank k. Both sides of the product are the same rows
// of op(A), so one copy of them serves as both.
#pragma once

#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/common/level2/sweep.hpp"
#include "blas/kernel/common/level3/sym_triangle.hpp"
#include "blas/kernel/common/sum.hpp"

namespace {

namespace sym {

// A block has at most this order. Its depth is cut into strips, and every strip adds alpha times its sum to
// C. The copy of a strip takes 18 KiB of the stack.
constexpr int leaf = 32, strip = 72;

// The copy of a strip: a step of the depth after the other, in each the rows of the block side by side, and
// zeros up to a whole vector of four or more.
using Strip = const double (*)[leaf];

// f(copy, depth, put), where put(c, sum) is the new value of an element: beta belongs to the first strip.
template <class F>
INLINE void each_strip(const Update& u, idx n, F f) {
  constexpr int W = max(Set::lanes, 4);
  alignas(64) double x[strip][leaf];
  if (n % W != 0)
    for (idx l = 0; l < min(u.k, strip); ++l) store<W>(x[l] + round_down(n, W), V<W>{});
  for (idx l = 1; l <= u.k; l += strip) {
    const idx depth = min(u.k - l + 1, strip);
    const CMat a = u.rows(u.a, 1, l);
    const Lines rows{a.p, a.ld, u.trans == NoTrans};
    each<W>(n, [&]<int L>(Width<L>, idx i) {
      pack_lines<L>(depth, rows.from(i - 1, 0), &x[0][i - 1], leaf, [](auto v) { return v; });
    });
    with_beta(l == 1 ? u.beta : 1, [&](auto put) {
      f(Strip(x), depth, [put, alpha = u.alpha]<class T>(T c, T sum) { return put(c, alpha * sum); });
    });
  }
}

// Updates the lanes that have a bit in `inside`. The others are neither read nor written.
template <int W, class Put>
INLINE void write_lanes(double* c, V<W> sum, std::uint64_t inside, Put put) {
#ifdef __AVX512F__
  _mm512_mask_storeu_pd(c, __mmask8(inside), put(V<W>(_mm512_maskz_loadu_pd(__mmask8(inside), c)), sum));
#else
  if (~inside % (1 << W) == 0) return store<W>(c, put(load<W>(c), sum));
  for (int p = 0; p < W; ++p)
    if (inside >> p & 1) c[p] = put(c[p], double(sum[p]));
#endif
}

// Small blocks where the order of a sum is free. Tiles have too few sums there to keep the processor busy, so
// the lanes take four steps of the depth at a time, for up to 3 x 3 sums.
class FewSums {
 public:
  static constexpr int most = 9;

  [[gnu::noinline]] static void update(const Update& u, idx n) {
    const bool along = u.trans != NoTrans || (n == 1 && u.a.ld == 1);
    alignas(64) double copy[12][strip];
    double sum[most][most];
    for (idx l = 1; l <= u.k; l += strip) {
      const idx depth = min(u.k - l + 1, strip);
      const CMat a = u.rows(u.a, 1, l);
      if (along) add_all<true>(n, depth, a, sum);
      else if (n <= 3) add_all<false>(n, depth, a, sum);
      else add_all<true>(n, depth, turned(n, depth, a, copy[0]), sum);
      with_beta(l == 1 ? u.beta : 1, [&](auto put) {
        SINGLY for (idx i = 0; i < n; ++i) SINGLY for (idx j = 0; j <= i; ++j) {
          double& c = u.uplo == Lower ? u.c(i + 1, j + 1) : u.c(j + 1, i + 1);
          c = put(c, u.alpha * sum[i][j]);
        }
      });
    }
  }

 private:
  using Sums = double[most][most];

  // Four steps of up to four rows that lie across the depth.
  INLINE static void fetch_across(idx rows, idx steps, const double* p, idx ld, V<4> (&v)[4]) {
    for (int q = 0; q < 4; ++q) v[q] = q < steps ? load_first<4>(p + q * ld, rows) : V<4>{};
    transpose<4>(v);
  }
  static CMat turned(idx n, idx depth, CMat a, double* copy) {
    SINGLY for (idx i = 0; i < n; i += 4) SINGLY for (idx l = 0; l < depth; l += 4) {
      V<4> v[4];
      fetch_across(n - i, depth - l, &a(i + 1, l + 1), a.ld, v);
      for (int r = 0; r < 4; ++r) store<4>(copy + (i + r) * strip + l, v[r]);
    }
    return {copy, strip};
  }

  // Along: each row of op(A) lies along a column of x. Else there are only three.
  template <bool along>
  INLINE static void add_all(idx n, idx depth, CMat x, Sums& sum) {
    Panels<Panel{3}, Panel{2}, Panel{1}>::each(n, [&]<Panel P>(idx i, idx) INLINED {
      if constexpr (along)
        for (idx j = 0; j < i; j += 3) multiply<P.width, 3, along>(depth, x, i, j, sum);
      multiply<P.width, 0, along>(depth, x, i, i, sum);
    });
  }
  // H rows from i on with W rows from j on, or with each other.
  template <int H, int W, bool along>
  [[gnu::noinline]] static void multiply(idx depth, CMat x, idx i, idx j, Sums& to) {
    V<4> sum[H][max(H, W)]{};
    const auto each = [](auto f) INLINED {
      UNROLLED for (int p = 0; p < H; ++p) UNROLLED for (int q = 0; q < (W ? W : p + 1); ++q) f(p, q);
    };
    const auto add = [&](idx l, idx steps) INLINED {
      const auto fetch = [=](const double* p) { return steps < 4 ? load_first<4>(p, steps) : load<4>(p); };
      V<4> a[4], b[max(W, 1)];
      if (!along) fetch_across(H, steps, &x(1, l), x.ld, a);
      else
        for (int p = 0; p < H; ++p) a[p] = fetch(&x(l, i + p + 1));
      for (int q = 0; q < W; ++q) b[q] = fetch(&x(l, j + q + 1));
      each([&](int p, int q) INLINED { sum[p][q] = madd(a[p], W ? b[q] : a[q], sum[p][q]); });
    };
    idx l = 1;
    SINGLY for (; l + 3 <= depth; l += 4) add(l, 4);
    if (l <= depth) add(l, depth - l + 1);
    each([&](int p, int q) INLINED { to[i + p][j + q] = fold<4>(sum[p][q]); });
  }
};

// Where the order of a sum is free, register tiles go over the triangle, four columns at a time. In a
// reproducibility mode the smallest blocks take them too, for the bits that these have always had.
struct DiagonalTiles {
  static constexpr int W = Set::lanes;

  static void update(const Update& u, idx n) {
    if (n <= FewSums::most && !reproducible()) return FewSums::update(u, n);
    each_strip(u, n, [&](Strip x, idx depth, auto put) {
      for (idx j = 0; j < n; j += 4) {
        idx i = u.uplo == Upper ? 0 : round_down(j, W);
        // Four vectors go as two and two: one alone has too few sums to hide their latency.
        for (idx left = round_up((u.uplo == Upper ? j + 4 : n) - i, W) / W; left > 0;) {
          const idx vectors = left == 4 ? 2 : min(left, 3);
          if (vectors == 3) tile<3>(u, n, i, j, depth, x[0], put);
          else if (vectors == 2) tile<2>(u, n, i, j, depth, x[0], put);
          else tile<1>(u, n, i, j, depth, x[0], put);
          i += vectors * W, left -= vectors;
        }
      }
    });
  }

 private:
  // R vectors of rows after row i, in the four columns after column j.
  template <int R, class Put>
  INLINE static void tile(const Update& u, idx n, idx i, idx j, idx depth, const double* x, Put put) {
    Tile<R * W, 4> t{};
    multiply_in_chains<R == 1 ? Chains{2, 2} : Chains{}>(t, depth, x + i, leaf, x + j, leaf, 1);
    const DMat c = u.c.from(i + 1, j + 1);
    const bool upper = u.uplo == Upper;
    if (upper ? i + R * W <= j : i >= j + 4 && i + R * W <= n) return write(t, R * W, n - j, c, put);
#pragma clang loop unroll(full)
    for (int q = 0; q < 4; ++q) {
      if (j + q >= n) break;
      // A bit for each row that the column has in the triangle.
      const std::uint64_t inside = (upper ? (2ull << (j + q)) - 1 : (1ull << n) - (1ull << (j + q))) >> i;
#pragma clang loop unroll(full)
      for (int r = 0; r < R; ++r) write_lanes<W>(&c(r * W + 1, q + 1), t.sum[q][r], inside >> r * W, put);
    }
  }
};

using InTurn = Order<1, 1, 1>;

// Elsewhere the place of an element in its block tells the order of its sum. Columns go in pairs, from the
// right in an upper triangle and from the left in a lower one. A pair has one lone element, which only one of
// its columns owns. Of the rows that both own, tiles of four take those farthest from the diagonal, and the
// others go singly. Lone elements and single rows first add the products of two neighbours; whole blocks of
// such pairs follow the orders LonePairs and RowPairs, a lone element's other pairs LoneRest.
template <class RowPairs, class LonePairs, class LoneRest>
struct DiagonalSums {
  static void update(const Update& u, idx n) {
    const bool upper = u.uplo == Upper;
    each_strip(u, n, [&](Strip x, idx depth, auto put) {
      double squares[leaf];
      for (idx i = 0; i < n; i += 4)
        store<4>(squares + i, pair_sums<LonePairs, LoneRest>(
                                  depth, [=](idx l) { return load<4>(x[l] + i) * load<4>(x[l] + i); }));
      for (idx pair = 0; pair < n; pair += 2) {
        const idx left = upper ? n - 2 - pair : pair, lone = upper ? left + 1 : left;
        u.c(lone + 1, lone + 1) = put(u.c(lone + 1, lone + 1), squares[lone]);
        const idx shared = upper ? left + 1 : n - left - 1;
        if (shared == 0) continue;
        const idx single = upper ? (shared - 1) % 4 + 1 : shared % 4;
        const idx singles = upper ? shared - single : left + 1, tiles = upper ? 0 : left + 1 + single;
        for (idx j = left; j < left + 2 && single > 0; ++j) {
          const idx i = min(singles, round_up(n, 4) - 4);  // four rows of the copy that hold them
          const V<4> sums =
              pair_sums<RowPairs, InTurn>(depth, [=](idx l) { return load<4>(x[l] + i) * x[l][j]; });
          write_lanes<4>(&u.c(i + 1, j + 1), sums, ((1 << single) - 1) << (singles - i), put);
        }
        for (idx i = tiles; i < tiles + shared - single; i += 4) {
          Tile<4, 2> t{};
          multiply_in_chains<Chains{Set::lanes, Set::lanes}>(t, depth, x[0] + i, leaf, x[0] + left, leaf, 1);
          write(t, 4, 2, u.c.from(i + 1, left + 1), put);
        }
      }
    });
  }

 private:
  // As ordered_sum over the terms from `first` to before `end`, but of four sums at once.
  template <class O, class Term>
  INLINE static V<4> four_sums(idx first, idx end, V<4> value, Term term) {
    constexpr int W = O::lanes, parts = W * O::vectors(0);
    if (end - first >= O::block) {
      V<4> part[parts]{value};
      for (; first + O::block <= end; first += O::block)
#pragma clang loop unroll(full)
        for (int e = 0; e < O::block; ++e) part[e % parts] += term(first + e);
      for (int step = W; step < parts; step *= 2)
        for (int e = 0; e < parts; ++e)
          if (e % (2 * step) < W) part[e] += part[e + step];
      for (int half = W / 2; half > 0; half /= 2)
        for (int e = 0; e < half; ++e) part[e] += part[e + half];
      value = part[0];
    }
    for (; first < end; ++first) value += term(first);
    return value;
  }
  template <class Whole, class Rest, class Product>
  INLINE static V<4> pair_sums(idx depth, Product product) {
    const auto pair = [=](idx q) { return product(2 * q) + product(2 * q + 1); };
    const idx pairs = depth / 2, whole = round_down(pairs, Whole::block);
    const V<4> sums = four_sums<Rest>(whole, pairs, four_sums<Whole>(0, whole, V<4>{}, pair), pair);
    return depth % 2 ? sums + product(depth - 1) : sums;
  }
};

// The first W elements of four rows, a vector a row.
template <int W>
INLINE void load_four_rows(CMat a, V<W> (&rows)[4]) {
  if constexpr (W > 4) {
    V<4> low[4], high[4];
    load_four_rows<4>(a, low), load_four_rows<4>(a.from(1, 5), high);
    for (int i = 0; i < 4; ++i) rows[i] = __builtin_shufflevector(low[i], high[i], 0, 1, 2, 3, 4, 5, 6, 7);
  } else {
    for (int i = 0; i < 4; i += W) {
      const Square<W> s = Square<W>(a, i + 1, 1).transposed();
      for (int q = 0; q < W; ++q) rows[i + q] = s.column[q];
    }
  }
}

// Order 4: ten sums stay in registers over the whole depth, and the terms after the first go in turn to the
// lanes of a vector. The first term, and `lead` more, start the first lane; what does not fill a vector
// follows term by term. Where the vectors have masks, all terms but the first are fused into the lanes, and
// that one is added at the end.
template <bool Masked>
void update_order4(const Update& u) {
  constexpr int W = Set::lanes;
  const CMat a = u.a;
  const bool across = u.trans == NoTrans;
  const idx lead = across ? 0 : sse_lead(a.from(2, 4).p);
  const auto x = [&](int i, idx l) { return *u.rows(a, i + 1, l).p; };
  const auto each = [](auto f) {
#pragma clang loop unroll(full)
    for (int j = 0; j < 4; ++j)
#pragma clang loop unroll(full)
      for (int i = 0; i <= j; ++i) f(i, j);
  };
  double sum[4][4];
  each([&](int i, int j) { sum[j][i] = x(i, 1) * x(j, 1); });
  idx l = 2;
  const auto singly = [&](idx last) {
    for (; l <= last; ++l) each([&](int i, int j) { sum[j][i] += x(i, l) * x(j, l); });
  };
  if (Masked ? u.k > 1 : u.k > lead + W) {
    singly(1 + lead);
    V<W> part[4][4]{};
    if (!Masked) each([&](int i, int j) { part[j][i][0] = sum[j][i]; });
    const auto add = [&](const V<W>(&v)[4]) {
      each([&](int i, int j) { part[j][i] = madd<Masked>(v[i], v[j], part[j][i]); });
    };
    V<W> v[4];
    for (; l + W - 1 <= u.k; l += W) {
      if (across) load_four_rows<W>(a.from(1, l), v);
      else
        for (int i = 0; i < 4; ++i) v[i] = load<W>(&a(l, i + 1));
      add(v);
    }
    if (Masked && l <= u.k) {
      for (int i = 0; i < 4; ++i)
        v[i] = across ? load<W>(a.right(i + 1, 1), l, u.k - l + 1)
                      : load<W>(Run<const double>{&a(1, i + 1)}, l, u.k - l + 1);
      add(v);
      l = u.k + 1;
    }
    each([&](int i, int j) { sum[j][i] = Masked ? fold<W>(part[j][i]) + sum[j][i] : fold<W>(part[j][i]); });
  }
  singly(u.k);
  const auto entry = [&](int i, int j) -> double& {
    return u.uplo == Upper ? u.c(i + 1, j + 1) : u.c(j + 1, i + 1);
  };
  if (u.beta == 1) return each([&](int i, int j) { entry(i, j) = madd(u.alpha, sum[j][i], entry(i, j)); });
  with_beta(u.beta, [&](auto put) {
    each([&](int i, int j) { entry(i, j) = put(entry(i, j), u.alpha * sum[j][i]); });
  });
}

// Order 4 again, the lower triangle of A' B. Whole fours of terms go to the lanes, which are multiplied by
// alpha before they are joined; the other terms follow one by one.
INLINE void lower_of_columns(const Update& u) {
  const auto each = [](auto f) INLINED {
#pragma clang loop unroll(full)
    for (int j = 0; j < 4; ++j)
#pragma clang loop unroll(full)
      for (int i = j; i < 4; ++i) f(i, j);
  };
  const idx whole = round_down(u.k, 4);
  const auto four = [&](int i, int j, idx l) { return load<4>(&u.a(l, i + 1)) * load<4>(&u.b(l, j + 1)); };
  double sum[4][4]{};
  if (whole > 0) {
    V<4> part[4][4];
    each([&](int i, int j) { part[j][i] = four(i, j, 1); });
    for (idx l = 5; l <= whole; l += 4) each([&](int i, int j) { part[j][i] += four(i, j, l); });
    each([&](int i, int j) {
      const V<4> p = u.alpha * part[j][i];
      sum[j][i] = (p[0] + p[1]) + (p[2] + p[3]);
    });
  }
  for (idx l = whole + 1; l <= u.k; ++l)
    each([&](int i, int j) { sum[j][i] += u.alpha * (u.a(l, i + 1) * u.b(l, j + 1)); });
  with_beta(u.beta, [&, c = u.c](auto put) {
    each([&](int i, int j) { c(i + 1, j + 1) = put(c(i + 1, j + 1), sum[j][i]); });
  });
}

}  // namespace sym

}  // namespace
