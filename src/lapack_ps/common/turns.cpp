// Sequences of rotations and small reflectors for one processor.
#include "lapack_ps/turns.hpp"
#include "blas/kernel/common/lanes.hpp"

namespace {

using lapack::ps::Turn;
constexpr int W = Set::lanes;

// Turns L neighbouring entries of each of the lines, which lie `apart`.
template <Turn::Kind Kind, int L>
INLINE void turn_entries(const Turn& turn, double* p, idx apart) {
  const V<L> a = splat<L>(turn.a), b = splat<L>(turn.b), c = splat<L>(turn.c), x = load<L>(p);
  if constexpr (Kind == Turn::Negation) {
    store<L>(p, -x);
  } else if constexpr (Kind == Turn::Rotation) {
    const V<L> y = load<L>(p + apart);
    store<L>(p, madd(a, x, b * y));
    store<L>(p + apart, madd(a, y, -(b * x)));
  } else {
    const V<L> y = load<L>(p + apart);
    V<L> w = madd(b, y, x);
    if constexpr (Kind == Turn::Reflector2) {
      w *= a;
    } else {
      const V<L> z = load<L>(p + 2 * apart);
      w = a * madd(c, z, w);
      store<L>(p + 2 * apart, madd(-c, w, z));
    }
    store<L>(p, x - w);
    store<L>(p + apart, madd(-b, w, y));
  }
}

// n entries of each line, `step` from one to the next, L at a time.
template <Turn::Kind Kind, int L>
INLINE void turn_lines(const Turn& turn, idx n, double* p, idx apart, idx step) {
#pragma clang loop vectorize(disable) unroll(disable)
  for (; n >= L; n -= L, p += L * step) turn_entries<Kind, L>(turn, p, apart);
  if constexpr (L > 1)
    if (n > 0) turn_lines<Kind, L / 2>(turn, n, p, apart, step);
}

// p is the beginning of the turn's first line. The turn is a copy, so that no store can change it.
template <int L>
INLINE void turn_lines(const Turn turn, idx n, double* p, idx apart, idx step = 1) {
  switch (turn.kind) {
    case Turn::Negation: return turn_lines<Turn::Negation, L>(turn, n, p, apart, step);
    case Turn::Rotation: return turn_lines<Turn::Rotation, L>(turn, n, p, apart, step);
    case Turn::Reflector2: return turn_lines<Turn::Reflector2, L>(turn, n, p, apart, step);
    case Turn::Reversed3: p += 2 * apart, apart = -apart; [[fallthrough]];
    case Turn::Reflector3: return turn_lines<Turn::Reflector3, L>(turn, n, p, apart, step);
  }
}

INLINE void prefetch(const double* p, idx n) {
#pragma clang loop unroll(disable)
  for (idx i = 0; i < n; i += 8) __builtin_prefetch(p + i);
  __builtin_prefetch(p + n - 1);
}

// A turn needs what the one before it has stored. A strip is long enough to hide that wait, but too short for
// the processor to foresee the next columns.
void turn_columns(const Turn* turns, idx count, idx m, DMat a) {
  constexpr idx Ahead = 6;
  const idx strip = count == 1 ? m : 64;
  for (idx i = 1; i <= m; i += strip) {
    const idx height = min(strip, m - i + 1);
    for (idx k = 0; k < count; ++k) {
      if (k + Ahead < count) prefetch(&a(i, turns[k + Ahead].at), height);
      turn_lines<W>(turns[k], height, &a(i, turns[k].at), a.ld);
    }
  }
}

// B := A', where A is m x n.
INLINE void copy_transposed(idx m, idx n, CMat a, DMat b) {
  const idx whole_m = round_down(m, W), whole_n = round_down(n, W);
  for (idx j = 1; j <= whole_n; j += W) {
    for (idx i = 1; i <= whole_m; i += W) {
      V<W> square[W];
      for (int l = 0; l < W; ++l) square[l] = load<W>(&a(i, j + l));
      transpose<W>(square);
      for (int l = 0; l < W; ++l) store<W>(&b(j, i + l), square[l]);
    }
    for (idx i = whole_m + 1; i <= m; ++i)
      for (int l = 0; l < W; ++l) b(j + l, i) = a(i, j + l);
  }
  for (idx j = whole_n + 1; j <= n; ++j)
#pragma clang loop vectorize(disable)
    for (idx i = 1; i <= m; ++i) b(j, i) = a(i, j);
}

constexpr idx TileColumns = 32, TileRows = 64;

// The turns from `begin` to before `end` stay within the rows of one tile.
struct Run {
  idx begin, end, first_row, last_row;

  INLINE idx rows() const { return last_row - first_row + 1; }
};
INLINE Run run_from(idx k, const Turn* turns, idx count) {
  Run run{k, k, turns[k].at, turns[k].at};
  for (; run.end < count; ++run.end) {
    const idx first = min(run.first_row, turns[run.end].at), last = max(run.last_row, turns[run.end].last());
    if (last - first >= TileRows) break;
    run.first_row = first, run.last_row = last;
  }
  return run;
}

// The rows of a run are transposed into a tile, and turned there as columns. Meanwhile the next tile is asked
// for: its columns are too short for the processor to foresee.
void turn_rows(const Turn* turns, idx count, idx n, DMat a) {
  if (n <= 0) return;
  if (count <= 2) {
    for (idx k = 0; k < count; ++k) turn_lines<1>(turns[k], n, &a(turns[k].at, 1), 1, a.ld);
    return;
  }
  alignas(64) double entries[TileColumns * TileRows];
  const DMat tile{entries, TileColumns};
  const Run opening = run_from(0, turns, count);
  Run run = opening;
  for (idx j = 1; j <= n;) {
    const idx width = min(TileColumns, n - j + 1), next_j = run.end < count ? j : j + TileColumns;
    const Run next = run.end < count ? run_from(run.end, turns, count) : opening;
    copy_transposed(run.rows(), width, a.from(run.first_row, j), tile);
    for (idx k = run.begin, ahead = next_j; k < run.end; ++k, ++ahead) {
      if (ahead <= min(n, next_j + TileColumns - 1)) prefetch(&a(next.first_row, ahead), next.rows());
      turn_lines<W>(turns[k], width, &tile(1, turns[k].at - run.first_row + 1), TileColumns);
    }
    copy_transposed(width, run.rows(), tile, a.from(run.first_row, j));
    j = next_j, run = next;
  }
}

}  // namespace

constinit const lapack::ps::Turns lapack::ps::SET::turns{.turn_rows = ::turn_rows,
                                                         .turn_columns = ::turn_columns};
