// Products with a few rows or a few columns, where the time goes into reading the large operand. It is read
// once, as it lies, in long strips and well ahead. The sums gather on the stack.
#pragma once

#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/shallow.hpp"
#include "blas/kernel/common/gemm/thin_tile.hpp"
#include "blas/kernel/common/stack.hpp"

namespace {

// The other routes catch up as their tiles fill.
INLINE bool is_thin(const GemmCall& g) {
  const idx few = min(g.m, g.n), many = max(g.m, g.n);
  if (few < 1 || many < 32) return false;
  // Over fewer steps the tiles are as quick with four columns, or with some hundred rows. From four steps on
  // their sums may have two chains, which shallow.hpp lacks. And with two lanes a vector, the passes of
  // few_dots.hpp need 16 steps.
  if (g.k < 16) {
    if (g.m < g.n) return Set::lanes > 2 && g.k >= min(shallow_depth + 1, 4) && few <= 4;
    return Set::lanes > 2 && g.k > shallow_depth && few <= 3 && many >= 512;
  }
  if (few <= (Set::lanes == 2 ? 3 : 4)) return true;
  // While the large operand is in the second cache, up to five columns gain, and up to seven where the other
  // routes would not go down the columns of A.
  const idx gain_when_near = Set::lanes == 2 ? 0 : g.m > g.n && g.ta == NoTrans ? 5 : 7;
  if (many * g.k < (few <= gain_when_near ? 1 << 14 : 1 << 18)) return false;
  const Lines x = g.m > g.n ? rows_of_a(g) : columns_of_b(g);
  const bool one_set = x.ld % 512 == 0;  // of the first cache, which cannot hold a band of 16 lines
  if (Set::lanes == 8) return few <= (x.across ? 15 : one_set ? 5 : 10);
  return few <= 7 || (Set::lanes == 4 && x.across && few <= 15 && few % 4 != 0);
}

// For up to 15 lines against at least 16.
class ThinProduct {
 public:
  // Each `depth` steps have a sum of their own. Only in one chain may the large operand have a factor.
  template <int Parts>
  static void multiply(const BlockedCall& g, idx depth) {
    const Factor& x = g.m > g.n ? g.a : g.b;
    const ThinTiles* tiles =
        x.lines.across ? &thin_tiles<true, Parts, false> : &thin_tiles<false, Parts, false>;
    if constexpr (Parts == 1)
      if (x.factor != 1)
        tiles = x.lines.across ? &thin_tiles<true, Parts, true> : &thin_tiles<false, Parts, true>;
    ThinProduct(g, depth, *tiles).multiply_all();
  }

 private:
  static constexpr idx room = 8192;  // the most doubles on the stack, for a strip of y and the sums

  // The size of the fewest equal shares of n that have up to `most`.
  INLINE static idx even_share(idx n, idx most) { return n <= most ? n : (n - 1) / ((n - 1) / most + 1) + 1; }

  INLINE ThinProduct(const BlockedCall& g, idx depth, const ThinTiles& tiles)
      : tall_(g.m > g.n),
        x_(tall_ ? g.a : g.b),
        y_(tall_ ? g.b : g.a),
        many_(max(g.m, g.n)),
        few_(min(g.m, g.n)),
        k_(g.k),
        depth_(min(depth, g.k)),
        width_(even_share(few_, tiles.widest)),
        into_(g.into),
        c_(g.c),
        tiles_(tiles) {}

  // A chain waits where it will end.
  INLINE idx columns_of_sums() const { return into_.chained ? few_ : (1 + tiles_.parts) * few_; }
  INLINE idx room_of_y() const { return x_.lines.across ? room / 8 : room / 2; }
  // The elements of C from line i of x on, with line j of y.
  INLINE DVec of_c(idx i, idx j) const { return tall_ ? c_.down(i + 1, j + 1) : c_.right(j + 1, i + 1); }

  // Tile by tile, each padded to a multiple of four steps.
  INLINE void pack_y(idx from, idx steps, double* __restrict y) const {
    const idx apart = y_.lines.across ? y_.lines.ld : 1, S = tiles_.steps_at_once,
              padded = round_up(steps, 4);
    for (idx first = 0; first < few_; first += width_)
      for (idx width = min(few_ - first, width_), j = 0; j < width; ++j) {
        const double* const line = y_.lines.from(first + j, from).p;
        for (idx s = 0; s < S; ++s) {
          double* to = y + first * padded + j * S + s;
          SINGLY for (idx l = s; l < steps; l += S, to += S * width) { *to = y_.factor * line[l * apart]; }
        }
      }
  }

  // The steps from `from` to `to` of `lines` lines. Lines that lie side by side go by together, in passes of
  // a few steps; the others band by band, with all their steps. Either way several columns of the storage are
  // read on together, and 16 KB of them are on their way.
  INLINE void add_steps(Lines x, idx lines, idx from, idx to, const double* y, DMat totals) const {
    const idx band = x.across ? lines : thin_band, pass = !x.across ? to - from : crowded(x) ? 8 : 32;
    const idx length = x.across ? lines : to - from, columns = x.across ? pass : band;
    const idx first_block = round_down(from, depth_);
    ThinRun run;
    run.lines = band, run.ld = x.ld, run.of_x = x_.factor, run.into = into_;
    run.ahead = min(2048 / columns, length), run.gap = columns * x.ld - length;
    for (idx i = 0; i < lines; i += band)
      for (idx l = from, block = first_block; l < to; l += run.steps) {
        const idx end = min(block + depth_, k_);
        run.steps = min(pass, min(to, end) - l), run.x = x.from(i, l).p;
        run.opens = l == block && !into_.chained, run.closes = l + run.steps == end;
        run.length = x.across ? lines : to - l;
        for (idx j = 0; j < few_; j += width_) {
          const idx width = min(few_ - j, width_);
          run.y = y + j * round_up(to - from, 4) + (l - from) * width;
          run.parts = run.totals = totals.from(i + 1, j + 1);
          if (!into_.chained) run.parts = totals.from(i + 1, few_ + j * tiles_.parts + 1);
          tiles_.add[width - 1](run);
        }
        if (run.closes) block = end;
      }
  }

  // Whole bands from line i on. The first `done` lines are there only to fill one.
  [[gnu::noinline]] void multiply_lines(idx i, idx lines, idx done) const {
    const idx size_of_y = min(room_of_y(), few_ * round_up(k_, 8));
    double* const y = ON_STACK(size_of_y + columns_of_sums() * lines);
    const DMat totals{y + size_of_y, lines};
    for (idx j = 0; j < few_; ++j) {
      const DVec c = of_c(i, j);
      for (idx r = 1; r <= lines; ++r) totals(r, j + 1) = into_.beta == 0 ? into_.zero : into_.beta * c(r);
    }
    // A strip of y holds whole blocks of the depth, if each of them begins a round; else one, or a part of
    // it.
    const idx fit = round_down(room_of_y() / few_, 32), blocks = depth_ % 4 ? 0 : round_down(fit, depth_);
    for (idx from = 0, to; from < k_; from = to) {
      to = min(k_, blocks > 0 ? from + blocks : min(from + fit, round_down(from, depth_) + depth_));
      pack_y(from, to - from, y);
      add_steps(x_.lines.from(i, 0), lines, from, to, y, totals);
    }
    for (idx j = 0; j < few_; ++j) {
      const DVec c = of_c(i, j);
      for (idx r = done + 1; r <= lines; ++r) c(r) = totals(r, j + 1);
    }
  }

  void multiply_all() const {
    const idx bands = many_ / thin_band, left = many_ % thin_band;
    const idx share = even_share(bands, (room - room_of_y()) / (columns_of_sums() * thin_band));
    for (idx b = 0; b < bands; b += share)
      multiply_lines(b * thin_band, min(bands - b, share) * thin_band, 0);
    if (left > 0) multiply_lines(many_ - thin_band, thin_band, thin_band - left);
  }

  bool tall_;
  Factor x_, y_;  // the large operand and the small one
  idx many_, few_, k_, depth_;
  idx width_;  // the lines of y that a tile takes
  IntoC into_;
  DMat c_;
  const ThinTiles& tiles_;
};

}  // namespace
