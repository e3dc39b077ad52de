// The leaves, the diagonal blocks that are cut no further: which kernel takes which part of one.
#pragma once

#include "blas/kernel/common/level3/tri_pairs.hpp"
#include "blas/kernel/common/level3/tri_small.hpp"
#include "blas/kernel/common/level3/tri_tiles.hpp"
#include "blas/kernel/common/level3/tri_unblocked.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

namespace tri {

// B := alpha B.
INLINE void scale(const Block& t, double alpha) {
  if (alpha == 1) return;
  double* const first = &t.b(t.lowest(0, t.order), 0);
  if (t.left) blas::SET::gemm.dgemm_mscale(t.order, t.count, alpha, {first, t.b.column});
  else blas::SET::gemm.dgemm_mscale(t.count, t.order, alpha, {first, t.rising ? t.b.row : -t.b.row});
}

// From the right, the tiles can take the terms in the order of the unblocked product.
INLINE void multiply_rows_packed(const Block& t, double alpha, const Work& work) {
  if (!work) return multiply_rows(t, alpha);
  Squares::pack(t, alpha, work.packed);
  if (towards_diagonal<Job::multiply>(t)) multiply_right_packed<Terms::towards>(t, work);
  else multiply_right_packed<Terms::away>(t, work);
}

// --- the sets that go in pairs ---

template <class Facts>
  requires(!Facts::packs)
void solve_leaf(const Block& t, const Work& work) {
  if (!t.left) {
    if (t.order <= 16 || !towards_diagonal<Job::solve>(t)) return solve_rows(t, false);
    pack_for_solve(t, pivot_of(t, false), work.packed);
    solve_packed<false, false>(t, 0, work);
  } else if constexpr (Facts::divides_left) {
    pack_for_solve(t, pivot_of(t, true), work.packed);
    solve_packed<true, true>(t, 0, work);
  } else {
    solve_in_pairs(t);
  }
}

template <class Facts>
  requires(!Facts::packs)
void multiply_leaf(const Block& t, double alpha, const Work&) {
  if (!t.left) return multiply_rows(t, alpha);
  scale(t, alpha);
  multiply_in_pairs(t);
}

// --- the sets with groups. Without work memory a leaf goes unblocked. ---

// Columns that fill no group differ from the others only in that the diagonal divides them, if they come from
// the left with A. A strip takes hardly longer with them, and alone they take as long as a whole one. So they
// join the last strip, or if that is full, its last vector. Returns how many columns these have, 0 for none:
// one or two columns are as fast alone as with a strip of their own.
template <class Facts>
INLINE idx joined_by_rest(const Block& t, const Work& work) {
  const idx rest = t.count % Facts::group, count = t.count - rest;
  const bool sums_alike = !Facts::sums_apart && t.left && !t.transposed && t.order >= Facts::group &&
                          (t.rising || t.order % Facts::group == 0);
  if (rest == 0 || !sums_alike) return 0;
  const idx last = count % min(tile_width(Set::fused), work.width);
  return last > 0 || rest < 3 ? last : min(count, W);
}

template <class Facts>
  requires(Facts::packs)
void solve_leaf(const Block& t, const Work& work) {
  const bool subnormal = subnormal_diagonal(t);
  if (!work || (subnormal && Facts::subnormal == Subnormal::unblocked_leaf)) return solve_unblocked(t, true);
  const idx count = round_down(t.count, Facts::group), corner = t.left ? t.order % Facts::group : 0;
  const idx order = t.order - corner;
  const idx joined = subnormal ? 0 : joined_by_rest<Facts>(t, work);
  const Block groups = t.sides(0, count - joined);
  // The rows left over on the right have one chain each, which waits for every term. A tile has W of them.
  const bool rest_packed = !Facts::sums_apart && !t.left && towards_diagonal<Job::solve>(t);
  const Pivot pivot = pivot_of(t, count > 0 ? subnormal : Facts::divides_right);
  if (count > 0 || rest_packed) pack_for_solve(t.positions(0, order), pivot, work.packed);
  const auto tiles = [&](const Block& part, bool divide) {
    const idx rest = part.order - order;
    if constexpr (Facts::subnormal == Subnormal::tiles)
      if (divide) return (t.left ? solve_packed<true, true> : solve_packed<false, true>)(part, rest, work);
    (t.left ? solve_packed<true, false> : solve_packed<false, false>)(part, rest, work);
  };
  if (count > 0 && order > 0 && (corner == 0 || !t.transposed || Set::fused)) {
    tiles(groups, subnormal);
  } else if (count > 0) {  // the corner's dot products with A' have the set's own order
    if (order > 0) tiles(groups.positions(0, order), subnormal);
    add_terms(blas::SET::gemm.dgemm_pst, groups, order, corner, 0, order, -1);
    solve_unblocked(groups.positions(order, corner), true);
  }
  if (count == t.count) return;
  if (joined > 0) return solve_filled(t.sides(groups.count, t.count - groups.count), corner, work);
  const Block rest = t.sides(count, t.count - count);
  if (!rest_packed) return solve_unblocked(rest, Facts::divides_right);
  if (Facts::divides_right && pivot == Pivot::reciprocal) pack_diagonal(t, Pivot::divisor, work.packed);
  tiles(rest, Facts::divides_right);
}

// From the left: B is multiplied by alpha already.
template <class Facts>
void multiply_left(const Block& t, const Work& work) {
  constexpr idx group = 4;
  const idx count = work ? round_down(t.count, group) : 0, corner = t.order % group;
  const Block groups = t.sides(0, count);
  if (count > 0 && t.order > corner) {
    Panels::pack(t, work.packed);
    multiply_left_packed(groups, work);
  }
  if (count > 0 && corner > 0) multiply_unblocked<Facts::skips_zeros>(groups.positions(0, corner), 1);
  if (count < t.count) multiply_unblocked<Facts::skips_zeros>(t.sides(count, t.count - count), 1);
}

// From the right. One column, and one column added to another, are what the vector routines make of them.
template <class Facts>
void multiply_right(const Block& t, double alpha, const Work& work) {
  const bool ones = t.unit && alpha == 1;
  if (t.order == 1) {
    if (!ones) blas::SET::level1.dscal(t.count, alpha * t.own(0), {&t.b(0, 0)});
  } else if (t.order == 2 && ones) {
    blas::SET::level1.xdaxpy(t.count, t.a(1, 0), {&t.b(0, 0)}, {&t.b(1, 0)});
  } else if (t.order <= 8) {
    multiply_small<Facts::small_trees>(t, alpha, true);
  } else {
    multiply_rows_packed(t, alpha, work);
  }
}

template <class Facts>
  requires(Facts::packs)
void multiply_leaf(const Block& t, double alpha, const Work& work) {
  t.left ? multiply_left<Facts>(t, work) : multiply_right<Facts>(t, alpha, work);
}

}  // namespace tri

}  // namespace
