// The words in which a set states how it solves and multiplies with a triangle, and what several sets share.
// All of it but `order_on_stack` is promised.
#pragma once

#include "base/views.hpp"
#include "blas/kernel/common/level3/tri_dots.hpp"

namespace {

namespace tri {

// Which triangle, its order, and the number of right-hand sides.
struct Shape {
  bool left, upper, transposed;
  idx order, count;
};

// How a diagonal block meets what lies beside it.
enum class Form {
  serve,              // it is added to all that need it: once it is solved, or before it is multiplied
  serve_short_first,  // the same, but in a product a short block is the first to be taken, not the last
  collect,            // it takes all that it needs at once: before it is solved, or once it is multiplied
};

// One level: diagonal blocks of `order`, with `count` right-hand sides at a time.
struct Cut {
  idx order = 0, count = PTRDIFF_MAX;
  Form form = Form::serve;
};
// Outermost first. The blocks of the last level are the leaves.
struct Cuts {
  Cut level[4];  // an empty one ends the list
};

// A host may bring levels of its own. The sets with tiles spell its record of one level as SolveLevel and
// ProductLevel: the blocks of B, `rows` by `columns`; the work areas, `packed` and `panel`; and in some,
// `reads_rows`: the matrix products read the rows of A that meet a diagonal block, not its columns.
using Unread = const void*;

// The reciprocal of a subnormal number may overflow where a quotient does not. Who divides instead:
enum class Subnormal { whole_call, unblocked_leaf, tiles };

// SSE2 and SSE3: leaves from the left go two rows at a time, on the caller's arrays.
struct PairRules {
  static constexpr bool packs = false;
  static constexpr idx order_on_stack = 64;
  static constexpr bool sums_apart = false;
  static constexpr Subnormal subnormal = Subnormal::whole_call;
  static constexpr bool divides_left = false;  // a solve from the left is plain substitution
  using Dot = StartedDot<Order<2, 4, 8>>;

  static Cuts solve(const Shape& s) {
    if (!s.left) return {{{256, 1024}, {128, 1024}, {64, 256}}};
    if (!s.transposed) return {{{1024, 512}, {256, 128}, s.upper ? Cut{64, 64} : Cut{128, 128}}};
    if (s.upper) return {{{256, 1024}, {128, 512}, {64, 128}}};
    return {{{512, 1024}, {256, 512}, {64, 64}}};
  }
  static Cuts multiply(const Shape& s) {
    constexpr Form f = Form::collect;
    if (!s.left) return {{{128, 1024, f}, {64, 128, f}, {s.transposed ? 16 : 8, 128, f}}};
    if (!s.transposed) return {{{256, 2048, f}, {128, 512, f}, {128, 128, f}}};
    if (s.upper) return {{{256, 1024, f}, {128, 512, f}, {64, 128, f}}};
    return {{{512, 1024, f}, {64, 512, f}, {64, 32, f}}};
  }
};

// AVX and later: tiles take whole groups of a leaf. What is left over has the sums of the unblocked routines.
struct TileRules {
  static constexpr bool packs = true;
  static constexpr idx order_on_stack = 32;  // larger leaves take work memory
  static constexpr idx group = 4;            // of a solve; products have groups of 4 in every set
  static constexpr bool sums_apart = false;  // a solve sums its terms before the right-hand side joins
  static constexpr Subnormal subnormal = Subnormal::tiles;
  static constexpr bool divides_right = true;  // an unblocked solve from the right has no reciprocals
  static constexpr bool skips_zeros = true;    // of B, in an unblocked product A B
  // Products up to these orders are not cut, from the left and from the right.
  static constexpr idx small_left = 10, small_right = 10;
  static constexpr bool small_trees = Set::fused;  // they sum in trees, not from first to last

  static Cuts solve(const Shape& s) {
    if (s.order < 256) return {{{256, 512}}};
    if (s.order < (s.left ? 4096 : 512)) return {{{128, 512}}};
    if (s.order < 2048 || (s.order < 4096 && s.count < 200)) return {{{128, 512}, {32, 512}}};
    return {{{512, 512}, {128, 512}}};
  }
  static Cuts multiply(const Shape& s) {
    return s.left ? Cuts{{{256, 1000}, {128, 1000}, {64, 1000}}} : Cuts{{{256}, {64}, {16}}};
  }
};

// SSSE3 and SSE4.2.
struct NarrowTileRules : TileRules {
  static constexpr bool sums_apart = true;
  static constexpr Subnormal subnormal = Subnormal::unblocked_leaf;
  static constexpr idx small_left = 8, small_right = 0;
  using Dot = StartedDot<Order<2, 4, 8>>;

  static Cuts solve(const Shape& s, idx count) {
    return {{{s.left || s.order < 2000 ? 128 : 256, count}, {32, count}}};
  }
};

}  // namespace tri

}  // namespace
