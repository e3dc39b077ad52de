// A triangle with its right-hand sides, as all kernels see it.
//
// Both are numbered by position, from 0, so that each position needs those before it: solved ones in a solve,
// old ones in a product. With signed distances the eight cases of side, triangle and transposition are one.
// The right-hand sides are the columns of B when A stands on the left, and its rows when on the right.
#pragma once

#include "blas/kernel/common/walk.hpp"
#include "tri_facts.hpp"

namespace {

namespace tri {

enum class Job { solve, multiply };

constexpr int W = Set::lanes;

template <class T>
struct Positions {
  T* p;
  idx row, column;

  INLINE T& operator()(idx i, idx j) const { return p[i * row + j * column]; }
  INLINE Positions from(idx i, idx j) const { return {p + i * row + j * column, row, column}; }
};

// The same for all blocks of a call.
struct Case {
  bool left, transposed, unit;
  bool rising;  // the positions rise with the indices

  INLINE bool upper() const { return rising == (left == transposed); }
};

struct Block : Case {
  Positions<const double> a;  // a(p, q) is what position p takes of position q
  Positions<double> b;        // (position, right-hand side)
  idx order, count;           // of positions, of right-hand sides

  INLINE Block positions(idx first, idx n) const {
    return {*this, a.from(first, first), b.from(first, 0), n, count};
  }
  INLINE Block sides(idx first, idx n) const { return {*this, a, b.from(0, first), order, n}; }
  INLINE double own(idx p) const { return unit ? 1 : a(p, p); }
  // Which of n positions from `first` has the lowest index, and so the lowest address.
  INLINE idx lowest(idx first, idx n) const { return rising ? first : first + n - 1; }
};

// The triangle alone. Its order is at least 1.
INLINE Block triangle_of(Side side, Uplo uplo, Op op, Diag diag, idx order, CMat a) {
  const bool left = side == Left, transposed = op != NoTrans;
  const bool across = left == transposed;  // a position takes from its column of A, not from its row
  const bool rising = across == (uplo == Upper);
  const idx first = rising ? 1 : order, step = rising ? 1 : -1;
  return {{left, transposed, diag == Unit, rising},
          {&a(first, first), across ? step * a.ld : step, across ? step : step * a.ld},
          {},
          order,
          0};
}

// The m x n matrix B by positions. m and n are at least 1.
INLINE Positions<double> positions_of(Side side, bool rising, idx m, idx n, DMat b) {
  const idx step = rising ? 1 : -1;
  if (side == Left) return {&b(rising ? 1 : m, 1), step, b.ld};
  return {&b(1, rising ? 1 : n), step * b.ld, 1};
}

INLINE Block block_of(Side side, Uplo uplo, Op op, Diag diag, idx m, idx n, CMat a, DMat b) {
  const Block t = triangle_of(side, uplo, op, diag, side == Left ? m : n, a);
  return {t, t.a, positions_of(side, t.rising, m, n, b), t.order, t.left ? n : m};
}

// The n positions from `to` take alpha times their terms with the k positions from `from`, in one product.
template <class Gemm>
INLINE void add_terms(Gemm gemm, const Block& t, idx to, idx n, idx from, idx k, double alpha) {
  if (n == 0 || k == 0 || t.count == 0) return;
  const idx p = t.lowest(to, n), q = t.lowest(from, k), step = t.rising ? 1 : -1;
  const CMat a{&t.a(p, q), step * (t.left == t.transposed ? t.a.row : t.a.column)};
  const idx ldb = t.left ? t.b.column : step * t.b.row;
  const DMat source{&t.b(q, 0), ldb}, target{&t.b(p, 0), ldb};
  const Op op = t.transposed ? Trans : NoTrans;
  if (t.left) gemm(op, NoTrans, n, t.count, k, alpha, a, source, 1, target);
  else gemm(NoTrans, op, t.count, n, k, alpha, source, a, 1, target);
}

// By their bits: a processor may be told to compare subnormal numbers as zeros.
INLINE bool has_subnormal(idx n, CVec x) {
  bool found = false;
  for (idx i = 1; i <= n; ++i)
    found |= (__builtin_bit_cast(std::uint64_t, x(i)) << 1) - 1 < (std::uint64_t{1} << 53) - 1;
  return found;
}
INLINE bool subnormal_diagonal(const Block& t) {
  return !t.unit && has_subnormal(t.order, {t.a.p, t.a.row + t.a.column});
}

// f(i, j) for i below M and j below N, without a loop: what the two index can stay in registers.
template <int M, int N, class F>
INLINE void unrolled(F f) {
  [&]<int... K>(Indices<int, K...>) __attribute__((always_inline)) {
    [[clang::always_inline]] (f(K / N, K % N), ...);
  }(__make_integer_seq<Indices, int, M * N>{});
}

// --- right-hand sides in the lanes of a vector: they never meet, so each keeps the order of its own sums ---

// The first `count` lanes, 1 to W of them. Nothing behind them is touched.
INLINE V<W> load_some(const double* p, idx count) {
#if defined(__AVX__) && !defined(__AVX512F__)
  if (count == W) return load<W>(p);
  using Bits = long long __attribute__((vector_size(32)));
  return __builtin_ia32_maskloadpd256(reinterpret_cast<const V<4>*>(p), Bits{0, 1, 2, 3} < count);
#else
  return load<W>(Run<const double>{p}, 1, count);
#endif
}
INLINE void store_some(double* p, idx count, V<W> v) {
#ifdef __AVX512F__
  _mm512_mask_storeu_pd(p, __mmask8((1 << count) - 1), v);
#else
  if (count == W) return store<W>(p, v);
  for (int l = 0; l < W - 1; ++l)
    if (l < count) p[l] = v[l];
#endif
}

// Copies `count` right-hand sides from r, at most W, to a panel or back. There they lie side by side,
// position after position `step` apart, and zeros fill the vector.
template <bool in>
INLINE void copy_vector(const Block& t, idx r, idx count, double* panel, idx step) {
  const idx ld = t.b.column;
  idx s = 0;
  // Columns are turned square by square, as long as that takes fewer shuffles than single elements.
  for (; t.left && t.order - s >= min(W, 4); s += W) {
    const idx n = W > 4 ? min(t.order - s, W) : W, low = t.lowest(s, n), next = t.rising ? step : -step;
    double *const columns = &t.b(low, r), *const rows = panel + low * step;
    V<W> v[W]{};
    for (int i = 0; i < W; ++i)
      if (i < (in ? count : n)) v[i] = in ? load_some(columns + i * ld, n) : load<W>(rows + i * next);
    transpose<W>(v);
    for (int i = 0; i < W; ++i) {
      if (i >= (in ? n : count)) continue;
      if (in) store<W>(rows + i * next, v[i]);
      else store_some(columns + i * ld, n, v[i]);
    }
  }
#pragma clang loop unroll(disable) vectorize(disable)
  for (; s < t.order; ++s) {
    double *const outside = &t.b(s, r), *const inside = panel + s * step;
    if (in) store<W>(inside, t.left ? load<W>(CVec{outside, ld}, 1, count) : load_some(outside, count));
    else if (!t.left) store_some(outside, count, load<W>(inside));
    else
      for (int l = 0; l < W; ++l)
        if (l < count) outside[l * ld] = inside[l];
  }
}
// All right-hand sides.
template <bool in>
[[gnu::noinline]] void copy(const Block& __restrict t, double* panel, idx step) {
  idx r = 0;
  for (; r + W <= t.count; r += W) copy_vector<in>(t, r, W, panel + r, step);
  if (r < t.count) copy_vector<in>(t, r, t.count - r, panel + r, step);
}

// H right-hand sides: x[p] is position p of them all.
template <int H>
struct Strip {
  static constexpr int lanes = H;
  double* first;
  idx step;

  INLINE V<H> operator[](idx p) const { return load<H>(first + p * step); }
  INLINE void set(idx p, V<H> v) const { store<H>(first + p * step, v); }
};
// Fewer than a vector holds.
struct LastStrip {
  static constexpr int lanes = W;
  double* first;
  idx step, count;

  INLINE V<W> operator[](idx p) const { return load_some(first + p * step, count); }
  INLINE void set(idx p, V<W> v) const { store_some(first + p * step, count, v); }
};

// f(strip) for `count` right-hand sides that lie side by side, a multiple of W: H at a time as long as they
// last, then fewer.
template <int H, class F>
INLINE void each_strip(double* first, idx step, idx count, F f) {
  for (; count >= H; count -= H, first += H) f(Strip<H>{first, step});
  if constexpr (H > W) each_strip<H / 2>(first, step, count, f);
}

// The same for all rows of B, in place.
template <int H, class F>
INLINE void each_strip_of_rows(const Block& t, F f) {
  const idx whole = round_down(t.count, W);
  each_strip<H>(t.b.p, t.b.row, whole, f);
  if (whole < t.count) f(LastStrip{&t.b(0, whole), t.b.row, t.count - whole});
}

// The same for all columns of B, which have at most `short_column` elements, on a copy. The first `kept`
// positions are not written.
constexpr idx short_column = 10;

template <int H, class F>
INLINE void each_strip_of_columns(const Block& t, idx kept, F f) {
  constexpr idx width = 64;  // a load waits for an earlier store to the same line: not too often
  alignas(64) double panel[short_column * width];
  for (idx first = 0; first < t.count; first += width) {
    const Block part = t.sides(first, min(t.count - first, width));
    copy<true>(part, panel, width);
    each_strip<H>(panel, width, round_up(part.count, W), f);
    copy<false>(part.positions(kept, t.order - kept), panel + kept * width, width);
  }
}

}  // namespace tri

}  // namespace
