// The steps of the sets with tiles, as a host calls them: on its own table of levels and its own work areas.
#pragma once

#include "base/letters.hpp"
#include "blas/kernel/common/level3/tri_walk.hpp"

namespace {

namespace tri {

// Most inner routines look for the N; the leaves of a solve and some packers look for the U, as `as<Diag>`
// does.
INLINE Diag unit_unless_n(char diag) { return is(diag, 'N') ? NonUnit : Unit; }

// A host's panel has room for so many right-hand sides.
template <Job job>
constexpr idx host_width = job == Job::solve ? 2 * W : 8;

// --- levels and leaves. A host's record of one level is the set's SolveLevel or ProductLevel. ---

// A size of -1 means all.
template <class Level>
INLINE Cut cut_of(const Level& level, const Block& t) {
  const idx order = t.left ? level.rows : level.columns, count = t.left ? level.columns : level.rows;
  Cut cut{order > 0 ? order : t.order, count > 0 ? count : t.count};
  // The rows of A that meet a block are what it serves for A' on the left and for A on the right.
  if constexpr (requires { level.reads_rows; })
    if ((level.reads_rows != 0) != (t.left == t.transposed)) cut.form = Form::collect;
  return cut;
}

// A product from the right is given no areas, and its records leave them unset.
template <Job job, class Level>
void host_leaf(const Block& t, double alpha, const Level* level) {
  const bool areas = job == Job::solve || t.left;
  leaf<job>(t, alpha, areas ? Work{level->packed, level->panel, host_width<job>} : Work{});
}

template <Job job, class Level>
void host_levels(const Block& t, double alpha, const Level* level, const Level* last) {
  const bool leaves = level == last || t.order <= cut_of(*last, t).order;
  each_block<job>(t, cut_of(*level, t), alpha, [&](const Block& block) {
    leaves ? host_leaf<job>(block, alpha, last) : host_levels<job>(block, alpha, level + 1, last);
  });
}

// Only a product from the right reads alpha; for the others B is multiplied by it already. A solve's last
// argument, a descriptor, is not read.
#define LEVEL_NAME(name, job, side, Level, call)                                                             \
  EXPORT void SYMBOL(name)(const char& upper, const char& not_transposed, const char*, const char& diag,     \
                           const idx& m, const idx& n, const double* alpha, const double* a, const idx& lda, \
                           double* b, const idx& ldb, idx level, [[maybe_unused]] const idx* last,           \
                           const TriFacts::Level* levels) {                                                  \
    if (m < 1 || n < 1) return;                                                                              \
    const Diag kind = job == tri::Job::solve ? as<Diag>(diag) : tri::unit_unless_n(diag);                    \
    const tri::Block t = tri::block_of(side, upper ? Upper : Lower, not_transposed ? NoTrans : Trans, kind,  \
                                       m, n, {a, lda}, {b, ldb});                                            \
    const double factor = job == tri::Job::multiply && side == Right ? *alpha : 1;                           \
    call;                                                                                                    \
  }
#define LEVEL_AND_LEAF(name, job, side, Level)                                                         \
  LEVEL_NAME(name, job, side, Level, tri::host_levels<job>(t, factor, levels + level, levels + *last)) \
  LEVEL_NAME(name##_ker, job, side, Level, tri::host_leaf<job>(t, factor, levels + level))
// <stem>_left and <stem>_right, and the same with _ker for their leaves.
#define LEVEL_NAMES(stem, job, Level)                     \
  LEVEL_AND_LEAF(stem##_left, tri::Job::job, Left, Level) \
  LEVEL_AND_LEAF(stem##_right, tri::Job::job, Right, Level)

// --- packing ---

template <bool divide>
void host_pack_for_solve(Side side, Uplo uplo, Op op, Diag diag, idx n, CMat a, double* packed) {
  if (n < 1) return;
  const Block t = triangle_of(side, uplo, op, diag, n, a);
  pack_for_solve(t, pivot_of(t, divide), packed);
}
// The sets with wide vectors look for the other letter of each pair.
template <bool divide>
void host_pack_by_letters(Side side, char uplo, char op, char diag, idx n, CMat a, double* packed) {
  host_pack_for_solve<divide>(side, is(uplo, 'L') ? Lower : Upper, is(op, 'T') ? Trans : NoTrans,
                              unit_unless_n(diag), n, a, packed);
}

inline void host_pack_for_product(char uplo, Op op, Diag diag, idx n, CMat a, double* packed) {
  if (n > 0) Panels::pack(triangle_of(Left, is(uplo, 'L') ? Lower : Upper, op, diag, n, a), packed);
}

// --- tiles on a packed triangle ---

// The right-hand sides alone.
INLINE Block sides_of(Side side, bool rising, bool unit, idx m, idx n, DMat b) {
  const bool left = side == Left;
  return {{left, false, unit, rising}, {}, positions_of(side, rising, m, n, b), left ? m : n, left ? n : m};
}

// `shape` is that of op(A). From the left, positions that fill no tile stay as they are.
template <Side side, Uplo shape, Pivot pivot, int width>
void host_solve(idx order, idx count, double* packed, double* panel, DMat b) {
  constexpr bool left = side == Left, rising = left == (shape == Lower);
  if (order < 1 || count < 1) return;
  const Block t = sides_of(side, rising, pivot == Pivot::unit, left ? order : count, left ? count : order, b);
  solve_packed<left, pivot == Pivot::divisor>(left ? t.positions(0, round_down(order, W)) : t, 0,
                                              {packed, panel, width});
}
// dtrsm_ker_<side><shape><diagonal><end>, for strips of `width` right-hand sides.
#define SOLVE_KERNELS(diagonal, end, pivot, width)                                              \
  NAME(dtrsm_ker_ll##diagonal##end, 6, tri::host_solve<Left, Lower, tri::Pivot::pivot, width>)  \
  NAME(dtrsm_ker_lu##diagonal##end, 6, tri::host_solve<Left, Upper, tri::Pivot::pivot, width>)  \
  NAME(dtrsm_ker_rl##diagonal##end, 6, tri::host_solve<Right, Lower, tri::Pivot::pivot, width>) \
  NAME(dtrsm_ker_ru##diagonal##end, 6, tri::host_solve<Right, Upper, tri::Pivot::pivot, width>)

// The sets with vectors of two: every four right-hand sides have their own panel, `apart` from the one
// before. `first` is position 0 of the first right-hand side. Where the positions fall on the right, so do
// the rows, pair by pair: `first` is the last pair, and a panel holds the later of its two pairs first.
template <Side side, bool rising>
void host_solve_in_fours(idx m, idx n, double* packed, double* panels, idx apart, DMat first, idx non_unit) {
  constexpr bool left = side == Left, upwards = !left && !rising;
  if (m < 4 || n < 1) return;
  if (left) m = round_down(m, 4);
  const DMat b = rising ? first : left ? first.from(2 - m, 1) : first.from(3 - m, 2 - n);
  const Block t = sides_of(side, rising, non_unit != 1, m, n, b);
  for (idx r = 0; r + 4 <= t.count; r += 4) {
    double* const panel = panels + r / 4 * apart;
    solve_packed<left, false>(t.sides(upwards ? m - 4 - r : r, 4), 0, {packed, panel, 4});
    for (idx p = 0; p < n && upwards; ++p) {
      const V<4> x = load<4>(panel + 4 * p);
      store<4>(panel + 4 * p, __builtin_shufflevector(x, x, 2, 3, 0, 1));
    }
  }
}

// From the left. `last` is the last position: the first row for an upper op(A), the last for a lower one.
template <Uplo shape>
void host_multiply(idx m, idx n, double* packed, double* panel, DMat last, bool unit) {
  if (m < 4 || n < 4) return;
  const DMat b = shape == Upper ? last : last.from(2 - m, 1);
  multiply_left_packed(sides_of(Left, shape == Lower, unit, m, round_down(n, 4), b),
                       {packed, panel, host_width<Job::multiply>});
}

}  // namespace tri

}  // namespace
