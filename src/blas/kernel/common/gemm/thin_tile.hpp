// The register tile of thin products (thin.hpp): H lines of the large operand x lie in the lanes, straight
// from the caller's array, and meet W packed lines of the small operand y.
#pragma once

#include "blas/kernel/common/gemm/tile_run.hpp"
#include "blas/kernel/common/level2/sweep.hpp"

namespace {

// The products of whole rounds of four steps go in turn to so many sums. These are joined, and the products
// that are left follow one by one.
constexpr int one_chain = 1, two_chains = 2;

// Some steps of some lines. Their sums have a row for each line of x and a column for each line of y.
struct ThinRun {
  idx lines, steps;  // whole tiles; whole rounds, unless the run closes
  const double* x;
  idx ld;
  double of_x;
  const double* y;     // a few steps of each line in turn (steps_at_once)
  bool opens, closes;  // the first and the last run of a sum
  DMat parts;          // where the sums wait between runs, part after part
  DMat totals;         // where they end; chained ones begin there too
  IntoC into;          // but for its beta
  // The memory is asked for what lies `ahead` elements on. After `length` of them it goes on `gap` further.
  idx ahead, length, gap;
};

// Lines of x that run along the depth are read so many steps at a time, and transposed.
template <bool Across>
constexpr int steps_at_once = Across ? 1 : max(Set::lanes / 2, 2);

template <int W, int... L>
INLINE V<W> load_halves(const double* low, const double* high, Indices<int, L...>) {
  return __builtin_shufflevector(load<W / 2>(low), load<W / 2>(high), L...);
}
// S steps of one line and, if the vector has room, of another one `apart`. That saves a round of shuffles.
template <int S, int L = Set::lanes>
INLINE V<L> load_steps(const double* p, idx apart) {
  if constexpr (L == S) return load<L>(p);
  else return load_halves<L>(p, p + apart, __make_integer_seq<Indices, int, L>{});
}

// The sums of one tile while the steps go by. Across: the lines of x lie side by side. Scaled: x enters
// times its factor.
template <bool Across, int H, int W, int Parts, bool Scaled>
class ThinTile {
 public:
  static constexpr int L = Set::lanes, R = H / L, S = steps_at_once<Across>;

  INLINE ThinTile(const ThinRun& run, idx i)
      : run_(run), i_(i), x_(run.x + i * (Across ? 1 : run.ld)), y_(run.y) {
    if (!run.opens) UNROLLED for (int p = 0; p < Parts; ++p) part_[p] = read<H, W>(waiting(p));
  }
  INLINE void add_rounds(idx steps) {
    wanted_ = ahead_of(i_);
    SINGLY for (idx l = 0; l < steps; l += 4) {
      if (!Across && l % 8 == 0) wanted_ = ahead_of(l);
      take_round();
    }
  }
  INLINE void wait() const {
    UNROLLED for (int p = 0; p < Parts; ++p) write(part_[p], H, W, waiting(p), as_they_are);
  }
  // With `left` steps, less than a round.
  INLINE void close(idx left) {
    if constexpr (Parts == 2)
      each_sum([&](int r, int j) INLINED {
        V<L> pair[]{part_[0].sum[j][r], part_[1].sum[j][r]};
        if constexpr (chains_in_lanes) transpose<L, 2>(pair);
        part_[0].sum[j][r] = pair[0] + pair[1];
      });
    SINGLY for (idx l = 0; l < left; ++l) each_sum([&](int r, int j) INLINED {
      const CVec x = Across ? CVec{x_ + l * run_.ld} : CVec{x_ + l, run_.ld};
      V<L>& sum = part_[0].sum[j][r];
      sum = madd(scaled(load<L>(x, r * L + 1)), splat<L>(y_[l / S * S * W + j * S + l % S]), sum);
    });
    const DMat totals = run_.totals.from(i_ + 1, 1);
    const double factor = run_.into.factor;
    if (run_.into.chained) write(part_[0], H, W, totals, as_they_are);
    else write(part_[0], H, W, totals, [=](auto old, auto sum) { return old + factor * sum; });
  }

 private:
  // Two steps at a time, each for a chain of its own: the sums can be transposed instead of the steps.
  static constexpr bool chains_in_lanes = S == 2 && Parts == 2;
  static constexpr auto as_they_are = [](auto, auto sum) { return sum; };

  INLINE DMat waiting(int p) const { return run_.parts.from(i_ + 1, p * W + 1); }
  INLINE const double* ahead_of(idx at) const {
    return x_ + run_.ahead + (at + run_.ahead < run_.length ? 0 : run_.gap);
  }
  template <class F>
  INLINE static void each_sum(F f) {
    UNROLLED for (int r = 0; r < R; ++r) UNROLLED for (int j = 0; j < W; ++j) f(r, j);
  }
  INLINE V<L> scaled(V<L> x) const { return Scaled ? run_.of_x * x : x; }

  // The next S steps of vector r of x: as they lie, and transposed.
  INLINE V<L> load_x(int r, int s) const {
    if constexpr (Across) return scaled(load<L>(x_ + r * L));
    else return scaled(load_steps<S>(x_ + (r * L + s) * run_.ld, S * run_.ld));
  }
  INLINE void read_x(int r, V<L> (&x)[S]) const {
    UNROLLED for (int s = 0; s < S; ++s) x[s] = load_x(r, s);
    transpose<L, S>(x);
  }
  INLINE V<L> read_y(int s, int j) const { return splat<L>(y_[j * S + s]); }
  // A product of step q of a round.
  INLINE void add(int q, int r, int j, V<L> x, V<L> y) {
    V<L>& sum = part_[q % Parts].sum[j][r];
    sum = madd(x, y, sum);
    asm volatile("" : "+v"(sum));  // as in step()
  }
  // S steps from step q of a round on. The operand with fewer values waits in the registers.
  INLINE void add_steps(int q) {
    if constexpr (chains_in_lanes) {
      V<L> y[W];
      UNROLLED for (int j = 0; j < W; ++j) y[j] = load_steps<S>(y_ + j * S, 0);
      UNROLLED for (int r = 0; r < R; ++r) UNROLLED for (int s = 0; s < S; ++s) {
        const V<L> x = load_x(r, s);
        UNROLLED for (int j = 0; j < W; ++j) add(s, r, j, x, y[j]);
      }
    } else if constexpr (W < R) {
      V<L> x[S], y[S][W];
      UNROLLED for (int s = 0; s < S; ++s) UNROLLED for (int j = 0; j < W; ++j) y[s][j] = read_y(s, j);
      UNROLLED for (int r = 0; r < R; ++r) {
        read_x(r, x);
        UNROLLED for (int s = 0; s < S; ++s) {
          UNROLLED for (int j = 0; j < W; ++j) add(q + s, r, j, x[s], y[s][j]);
        }
      }
    } else {
      V<L> x[R][S];
      UNROLLED for (int r = 0; r < R; ++r) read_x(r, x[r]);
      UNROLLED for (int s = 0; s < S; ++s) {
        asm volatile("" : "+r"(y_));  // or its values are loaded so early that sums are spilled
        UNROLLED for (int j = 0; j < W; ++j) {
          const V<L> y = read_y(s, j);
          UNROLLED for (int r = 0; r < R; ++r) add(q + s, r, j, x[r][s], y);
        }
      }
    }
  }
  // It asks the memory for as much as it reads.
  INLINE void take_round() {
    UNROLLED for (int q = 0; q < 4; q += S, x_ += Across ? run_.ld : S, y_ += S * W) {
      asm("" : "+r"(x_), "+r"(wanted_));  // or each address gets a counter of its own
      UNROLLED for (int r = 0; r < (H * S + 7) / 8; ++r)
          __builtin_prefetch(wanted_ + r * (Across ? 8 : run_.ld));
      wanted_ += (Across ? 1 : H * S / 8) * run_.ld;
      add_steps(q);
    }
  }

  const ThinRun& run_;
  idx i_;
  const double *x_, *y_, *wanted_;
  Tile<H, W> part_[Parts]{};
};

template <bool Across, int H, int W, int Parts, bool Scaled>
[[gnu::noinline]] void add_thin(const ThinRun& given) {
  const ThinRun run = given;  // no store can change a copy
  const idx whole = run.closes ? round_down(run.steps, 4) : run.steps;
  for (idx i = 0; i < run.lines; i += H) {
    ThinTile<Across, H, W, Parts, Scaled> tile(run, i);
    tile.add_rounds(whole);
    if (run.closes) tile.close(run.steps - whole);
    else tile.wait();
  }
}

// The tiles of one product: a routine for each number of lines of y, up to the `widest`.
struct ThinTiles {
  idx widest, parts, steps_at_once;
  void (*add[10])(const ThinRun&);
};

// The lines of x that are read together: with fewer, the memory is not kept busy. A tile takes them all, or
// half of them, and as many lines of y as the registers have sums for.
constexpr int thin_band = max(2 * Set::lanes, 8);
constexpr int thin_height(int width, int parts) {
  const bool halved = Set::lanes == 2 ? width > 2 : parts > 1 && width > 3;
  return halved ? thin_band / 2 : thin_band;
}
constexpr int thin_width(int parts) { return Set::lanes == 8 ? 10 : parts > 1 ? 4 : 5; }
template <bool Across, int Parts, bool Scaled>
constexpr ThinTiles thin_tiles = []<int... W>(Indices<int, W...>) {
  return ThinTiles{sizeof...(W),
                   Parts,
                   steps_at_once<Across>,
                   {add_thin<Across, thin_height(W + 1, Parts), W + 1, Parts, Scaled>...}};
}(__make_integer_seq<Indices, int, thin_width(Parts)>{});

}  // namespace
