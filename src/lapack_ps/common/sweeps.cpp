// A strip of A, three vectors high, is packed and takes all the sweeps before the next strip is touched.
// Three sweeps run along it together, each one column behind the one before, with four columns in registers:
//
//   column      t-2   t-1    t    t+1
//   sweep 1                  (-----)
//   sweep 2            (-----)
//   sweep 3      (-----)
//
// so a column is loaded and stored once for three rotations. Rows are packed as columns, and for a backward
// sweep the strip is packed backwards. Every entry meets its rotations in their order with the same
// arithmetic, however they are grouped.
#include "lapack_ps/sweeps.hpp"
#include "blas/kernel/common/lanes.hpp"

namespace {

constexpr int W = Set::lanes, Vectors = 3, Height = Vectors * W, Together = 3;

struct Column {
  V<W> v[Vectors];

  INLINE void get(const double* strip, idx j) {
    for (int i = 0; i < Vectors; ++i) v[i] = load<W>(strip + j * Height + i * W);
  }
  INLINE void put(double* strip, idx j) const {
    for (int i = 0; i < Vectors; ++i) store<W>(strip + j * Height + i * W, v[i]);
  }
};

// The rotations as the strip meets them, counted from 0.
template <bool Backward>
struct Rotations {
  const double* first;
  idx ld;

  INLINE Rotations from(idx sweep) const { return {first + 2 * sweep * ld, ld}; }
  INLINE const double* at(idx sweep, idx t) const { return first + 2 * sweep * ld + (Backward ? -t : t); }
  INLINE bool idle(idx sweeps, idx t) const {
    for (idx g = 0; g < sweeps; ++g)
      if (*at(g, t) != 1 || at(g, t)[ld] != 0) return false;
    return true;
  }
  INLINE void apply(idx sweep, idx t, Column& x, Column& y) const {
    const V<W> c = splat<W>(*at(sweep, t)), s = splat<W>(at(sweep, t)[ld]);
    for (int i = 0; i < Vectors; ++i) {
      const V<W> cy = c * y.v[i], sy = s * y.v[i];
      y.v[i] = Backward ? madd(s, x.v[i], cy) : madd(-s, x.v[i], cy);
      x.v[i] = madd(c, x.v[i], Backward ? -sy : sy);
    }
  }
};

struct Range {
  idx begin, end;
};

// The rotations of G sweeps in a range.
template <int G, bool Backward>
void run(Rotations<Backward> r, Range range, double* strip) {
  // Where not all G are under way.
  const auto ramp = [&](idx from, idx to) {
    for (idx t = from; t < to; ++t)
      for (idx g = max<idx>(0, t - range.end + 1); g < G && t - g >= range.begin; ++g) {
        Column x, y;
        x.get(strip, t - g), y.get(strip, t - g + 1);
        r.apply(g, t - g, x, y);
        x.put(strip, t - g), y.put(strip, t - g + 1);
      }
  };
  idx t = range.begin + G - 1;
  ramp(range.begin, t);
  if (t < range.end) {
    Column column[G + 1];
    for (int g = 0; g < G; ++g) column[g].get(strip, t - G + 1 + g);
    // The columns take turns in the registers; `turn` tells which one is the oldest.
    const auto step = [&](int turn) INLINED {
      const auto held = [&](int g) INLINED -> Column& { return column[(turn + g) % (G + 1)]; };
      held(G).get(strip, t + 1);
#pragma clang loop unroll(full)
      for (int g = 0; g < G; ++g) r.apply(g, t - g, held(G - 1 - g), held(G - g));
      held(0).put(strip, t - G + 1);
      ++t;
    };
    while (t + G < range.end)
#pragma clang loop unroll(full)
      for (int turn = 0; turn <= G; ++turn) step(turn);
    for (int g = 0; g < G; ++g) column[g].put(strip, t - G + 1 + g);
  }
  ramp(t, range.end + G - 1);
}

template <bool In>
INLINE void move(double& entry, double& packed) {
  if constexpr (In) packed = entry;
  else entry = packed;
}

// `step` leads from one column of the strip to the next.
template <bool In>
void move_columns(idx height, idx n, DMat a, double* strip, idx step) {
  for (idx j = 0; j < n; ++j, strip += step) {
    double* const column = a.p + j * a.ld;
    if (height < Height) {
      for (idx i = 0; i < height; ++i) move<In>(column[i], strip[i]);
      continue;
    }
    for (int i = 0; i < Height; i += W)
      if constexpr (In) store<W>(strip + i, load<W>(column + i));
      else store<W>(column + i, load<W>(strip + i));
  }
}

template <bool In>
void move_rows(idx height, idx n, DMat a, double* strip, idx step) {
  const idx whole_height = round_down(height, W), whole_n = round_down(n, W);
  for (idx i = 0; i < whole_height; i += W)
    for (idx j = 0; j < whole_n; j += W) {
      double *const square = a.p + j + i * a.ld, *const packed = strip + j * step + i;
      V<W> v[W];
      for (int l = 0; l < W; ++l) v[l] = load<W>(In ? square + l * a.ld : packed + l * step);
      transpose<W>(v);
      for (int l = 0; l < W; ++l) store<W>(In ? packed + l * step : square + l * a.ld, v[l]);
    }
  for (idx i = 0; i < height; ++i)
    for (idx j = i < whole_height ? whole_n : 0; j < n; ++j) move<In>(a.p[j + i * a.ld], strip[j * step + i]);
}

constexpr idx MostGroups = 96;

template <bool Backward>
void apply(Side side, idx length, idx n, idx k, CMat cs, DMat a, double* strip) {
  const Rotations<Backward> all{cs.p + (Backward ? n - 2 : 0), cs.ld};
  Range ranges[MostGroups];  // without the identities at both ends
  for (idx j = 0; j < k; j += Together) {
    const idx sweeps = min(k - j, Together);
    Range& range = ranges[j / Together] = {0, n - 1};
    while (range.begin < range.end && all.from(j).idle(sweeps, range.begin)) ++range.begin;
    while (range.begin < range.end && all.from(j).idle(sweeps, range.end - 1)) --range.end;
  }
  double* const first = Backward ? strip + (n - 1) * Height : strip;
  const idx step = Backward ? -Height : Height;
  for (idx i = 1; i <= length; i += Height) {
    const idx height = min(length - i + 1, Height);
    const DMat part = side == Left ? a.from(1, i) : a.from(i, 1);
    if (height < Height) __builtin_memset(strip, 0, n * Height * sizeof(double));
    (side == Left ? move_rows<true> : move_columns<true>)(height, n, part, first, step);
    for (idx j = 0; j < k; j += Together) {
      const auto group = k - j >= 3 ? run<3, Backward> : k - j == 2 ? run<2, Backward> : run<1, Backward>;
      group(all.from(j), ranges[j / Together], strip);
    }
    (side == Left ? move_rows<false> : move_columns<false>)(height, n, part, first, step);
  }
}

void apply_sweeps(Side side, bool backward, idx length, idx n, idx k, CMat cs, DMat a, double* strip) {
  constexpr idx most = MostGroups * Together;
  for (idx j = 0; j < k; j += most)
    (backward ? apply<true> : apply<false>)(side, length, n, min(k - j, most), cs.from(1, 2 * j + 1), a,
                                            strip);
}

}  // namespace

constinit const lapack::ps::Sweeps lapack::ps::SET::sweeps{.apply_sweeps = ::apply_sweeps,
                                                           .strip_unit = []() -> idx { return Height; }};
