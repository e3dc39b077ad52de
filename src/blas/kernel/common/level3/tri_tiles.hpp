// The fast way through a leaf: the triangle packed, and a tile of W positions by H right-hand sides in
// registers. Every element takes its terms one after the other, so neither W nor H shows in a result.
#pragma once

#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/common/level3/tri_unblocked.hpp"

namespace {

namespace tri {

// As many right-hand sides as the registers hold; a product that is not fused needs one of its own.
constexpr int tile_width(bool fused) { return W * (W == 2 ? 4 : W == 4 && !fused ? 2 : 3); }

// The packed triangle has a block for every W positions, from position s. A block has s + W + 1 rows of W
// values: what its positions take of position 0, 1, ..., s + W - 1, and the reciprocals of its diagonal. The
// first block may begin at position 1, 2 or 3.
constexpr idx packed_size(idx order) {
  const idx all = round_up(order, W);
  return round_up(all * (all + W + 8) / 2, 8);  // what lies behind begins with a cache line
}
// Behind it lies the panel: the positions so far of the right-hand sides at work, side by side.
constexpr idx work_size(idx order) { return packed_size(order) + (order + 2 * W) * tile_width(true); }

// The terms times `factor`. A product has it on the diagonal too.
template <Job job>
void pack(const Block& __restrict t, idx first, double factor, double* to) {
  for (idx s = first; s < t.order; s += W) {
    const idx n = min(t.order - s, W);
    const auto rows = [&](auto row) {
      for (idx q = 0; q < s; ++q, to += W) store<W>(to, factor * row(&t.a(s, q)));
    };
    if (n < W) rows([&](const double* p) { return load<W>(CVec{p, t.a.row}, 1, n); });
    else if (t.a.row == 1) rows([](const double* p) { return load<W>(p); });
    else if (t.a.row == -1) rows([](const double* p) { return load<W>(Back<const double>{p}, 1); });
    else rows([&](const double* p) { return load<W>(CVec{p, t.a.row}, 1); });
    V<W> own;
    unrolled<W, W>([&](int v, int u) {
      if (u > v) to[v * W + u] = u < n ? factor * t.a(s + u, s + v) : 0;
      if (u != v) return;
      own[v] = v < n ? t.own(s + v) : 1;
      to[v * W + v] = job == Job::solve ? own[v] : factor * own[v];
    });
    if (job == Job::solve) store<W>(to + W * W, 1 / own);
    to += (W + 1) * W;
  }
}

// n positions from s, of up to H right-hand sides from r, to their place in the panel or back.
template <bool in, int H>
[[gnu::noinline]] void copy_part(const Block& t, idx s, idx n, idx r, double* panel) {
  copy<in>(t.positions(s, n).sides(r, min(t.count - r, H)), panel + s * H, H);
}

// The tile from position s and right-hand side r, out of B into registers or back. One that hangs over the
// edge goes through the panel.
template <bool in, bool left, int H>
INLINE void move(const Block& t, idx s, idx r, double* panel, Tile<H, W>& x) {
  const auto move_one = [](V<W>& v, double* p) { in ? void(v = load<W>(p)) : store<W>(p, v); };
  const auto move_rows = [&](double* p, idx step, idx n) __attribute__((always_inline)) {
    unrolled<W, H / W>([&](int u, int h) {
      if (u < n) move_one(x.sum[u][h], p + u * step + h * W);
      else if (in) x.sum[u][h] = V<W>{};
    });
  };
  const idx n = min(t.order - s, W);
  if ((H == W && r + W > t.count) || (left && n < W)) [[unlikely]] {
    if (in) copy_part<true, H>(t, s, n, r, panel);
    move_rows(panel + s * H, H, n);
    if (!in) copy_part<false, H>(t, s, n, r, panel);
  } else if constexpr (!left) {
    n < W ? move_rows(&t.b(s, r), t.b.row, n) : move_rows(&t.b(s, r), t.b.row, W);
  } else {
    const auto move_columns = [&]<bool rising>(double* column) __attribute__((always_inline)) {
      unrolled<H / W, 1>([&](int h, int) {
        V<W> v[W];
        const auto columns = [&] {
          for (int i = 0; i < W; ++i, column += t.b.column) move_one(v[i], column);
        };
        if (in) columns(), transpose<W>(v);
        for (int u = 0; u < W; ++u) {
          V<W>& row = v[rising ? u : W - 1 - u];
          in ? x.sum[u][h] = row : row = x.sum[u][h];
        }
        if (!in) transpose<W>(v), columns();
      });
    };
    if (t.rising) move_columns.template operator()<true>(&t.b(s, r));
    else move_columns.template operator()<false>(&t.b(s + W - 1, r));
  }
}

// f<H>(first, end) for the right-hand sides in strips of H: `width` as long as they last, then W.
template <int width, class F>
INLINE void in_two_widths(idx count, F f) {
  const idx wide = round_down(count, width);
  if (wide > 0) f.template operator()<width>(0, wide);
  if (wide < count) f.template operator()<W>(wide, count);
}

// --- solves ---

// Terms that join the right-hand side one by one are packed as their negatives: a tile only adds.
INLINE void pack_for_solve(const Block& t, double* work) {
  pack<Job::solve>(t, 0, TriFacts::sums_apart ? 1 : -1, work);
}

// The positions from s, while the panel holds those before them. They take these terms by rising index, one
// by one for A and as one sum for A', and are then a small triangle of their own.
template <int H>
[[gnu::noinline]] void solve_corner(const Block& __restrict t, idx s, idx r, double* panel) {
  const Block corner = t.positions(s, t.order - s);
  copy_part<true, H>(t, s, corner.order, r, panel);
  each<max(W / 2, 2)>(corner.order, [&]<int N>(Width<N>, idx i) {
    const idx p = s + i - 1, step = t.rising ? 1 : -1;
    const DMat rows{panel + p * H, H};
    Tile<H, N> x = t.transposed ? Tile<H, N>{} : read<H, N>(rows);
    for (idx k = 0, q = t.lowest(0, s); k < s; ++k, q += step)
      unrolled<N, H / W>([&](int u, int h) {
        x.sum[u][h] = madd(splat<W>(-t.a(p + u, q)), load<W>(panel + q * H + h * W), x.sum[u][h]);
      });
    write(x, H, N, rows, [&](auto b, auto sum) { return t.transposed ? b - (0 - sum) : sum; });
  });
  each_strip<H == W ? W : 2 * W>(panel + s * H, H, H, [&](auto x) { solve_short_columns(corner, x); });
  copy_part<false, H>(t, s, corner.order, r, panel);
}

template <int H, bool left, bool divide>
[[gnu::noinline]] void solve_tiles(const Block& __restrict t, idx corner, idx first, idx end, double* work) {
  double* const panel = work + packed_size(t.order);
  for (idx r = first; r < end; r += H) {
    const double* a = work;
    for (idx s = 0; s < t.order - corner; s += W, a += (W + 1) * W) {
      Tile<H, W> x, b;
      move<true, left>(t, s, r, panel, TriFacts::sums_apart ? b : x);
      if constexpr (TriFacts::sums_apart) x = {};
      multiply(x, s, panel, H, a, W, 1);
      a += s * W;
      unrolled<W, H / W>([&](int v, int h) {
        const V<W> rest = TriFacts::sums_apart ? b.sum[v][h] - x.sum[v][h] : x.sum[v][h];
        x.sum[v][h] = divide ? rest / a[v * W + v] : rest * a[W * W + v];
        store<W>(panel + (s + v) * H + h * W, x.sum[v][h]);
        for (int u = v + 1; u < W; ++u) x.sum[u][h] = madd(splat<W>(a[v * W + u]), x.sum[v][h], x.sum[u][h]);
      });
      move<false, left>(t, s, r, panel, x);
    }
    if constexpr (left && TriFacts::packs)
      if (corner > 0) solve_corner<H>(t, t.order - corner, r, panel);
  }
}

// From position 0 towards the diagonal, then times its reciprocal or divided by it. The last positions, those
// of the corner, are not packed.
template <bool left, bool divide>
void solve_packed(const Block& t, idx corner, double* work) {
  in_two_widths<tile_width(Set::fused)>(
      t.count, [&]<int H>(idx first, idx end) { solve_tiles<H, left, divide>(t, corner, first, end, work); });
}

// --- products ---

// The diagonal term comes first, then the others.
enum class Terms {
  towards,  // from the right: from position 0 towards the diagonal
  away,     // from the right: away from the diagonal
  left,     // away from the diagonal as far as the corner, never fused; every second sum starts at +0
};

// The terms of the corner follow by rising index: one by one for A, as one sum for A'.
template <int H>
INLINE void add_corner(Tile<H, W>& x, const Block& t, idx corner, const double* a, const double* panel) {
  const idx q = t.lowest(0, corner), step = t.rising ? 1 : -1;
  if (!t.transposed) return multiply(x, corner, panel + q * H, step * H, a + q * W, step * W, 1);
  unrolled<H / W, 1>([&](int h, int) {
    Tile<W, W> sum{};
    for (idx k = 0, p = q; k < corner; ++k, p += step)
      ::step<Set::fused>(sum, panel + p * H + h * W, a + p * W, 1);
    for (int u = 0; u < W; ++u) x.sum[u][h] += sum.sum[u][0];
  });
}

template <int H, Terms terms>
[[gnu::noinline]] void multiply_tiles(const Block& __restrict t, idx corner, idx first, idx end,
                                      double* work) {
  constexpr bool left = terms == Terms::left, fused = Set::fused && !left;
  double* const panel = work + packed_size(t.order);
  for (idx r = first; r < end; r += H) {
    const double* a = work;
    if (left && corner > 0) copy_part<true, H>(t, 0, corner, r, panel);
    for (idx s = corner; s < t.order; s += W) {
      const double* const square = a + s * W;
      double* const old = panel + s * H;
      Tile<H, W> x;
      move<true, left>(t, s, r, panel, x);
      // A vector of right-hand sides at a time, so that its old values find room beside the sums.
      unrolled<H / W, W>([&](int h, int i) {
        const int v = terms == Terms::towards ? i : W - 1 - i;
        const V<W> source = x.sum[v][h];
        store<W>(old + v * H + h * W, source);
        x.sum[v][h] = left && v % 2 == 0 ? 0.0 + source * square[v * W + v] : source * square[v * W + v];
        if (terms != Terms::towards)
          for (int u = v + 1; u < W; ++u)
            x.sum[u][h] = madd<fused>(splat<W>(square[v * W + u]), source, x.sum[u][h]);
      });
      if (terms == Terms::towards) {
        multiply<fused>(x, s, panel, H, a, W, 1);
        unrolled<W, H / W>([&](int v, int h) {
          for (int u = v + 1; u < W; ++u)
            x.sum[u][h] = madd<fused>(splat<W>(square[v * W + u]), load<W>(old + v * H + h * W), x.sum[u][h]);
        });
      } else if (s > corner) {
        multiply<fused>(x, s - corner, old - H, -H, square - W, -W, 1);
      }
      if (left && corner > 0) add_corner(x, t, corner, a, panel);
      move<false, left>(t, s, r, panel + W * H, x);  // the old values keep their place
      a = square + (W + 1) * W;
    }
  }
}

// Alpha is rounded into the triangle. The positions of the corner, the first ones, are only read.
template <Terms terms>
void multiply_packed(const Block& t, idx corner, double alpha, double* work) {
  pack<Job::multiply>(t, corner, alpha, work);
  in_two_widths<tile_width(Set::fused && terms != Terms::left)>(
      t.count, [&]<int H>(idx first, idx end) { multiply_tiles<H, terms>(t, corner, first, end, work); });
}

}  // namespace tri

}  // namespace
