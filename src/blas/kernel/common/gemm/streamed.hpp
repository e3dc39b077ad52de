// The products whose speed is that of the memory, thin or shallow. They are streamed: nothing large is
// packed. Every route asks here first, and gets the bits that it would have given.
#pragma once

#include "blas/kernel/common/gemm/shallow.hpp"
#include "blas/kernel/common/gemm/thin.hpp"

namespace {

// Each `depth` steps have a sum of their own, in one chain.
INLINE bool is_streamed(const GemmCall& g, idx depth) {
  return is_thin(g) || (is_shallow(g) && g.k <= depth);
}
INLINE void stream(const BlockedCall& g, idx depth) {
  if (g.k <= min<idx>(depth, shallow_depth)) multiply_shallow(g);
  else ThinProduct::multiply<one_chain>(g, depth);
}

// The three ways in which products round. Chains go on from beta C, and alpha enters with B.
INLINE BlockedCall as_chains(const GemmCall& g) { return blocked_call(g, 1, g.alpha, {g.beta, 1, true}); }
// Each block of the depth is added to beta C, and alpha enters with A.
INLINE BlockedCall as_blocks(const GemmCall& g) { return blocked_call(g, g.alpha, 1, {g.beta}); }
// Alpha waits for the whole sum. Where the set fuses, only for a beta that rounds nothing.
INLINE BlockedCall as_dots(const GemmCall& g) {
  return blocked_call(g, 1, 1, {g.beta, g.alpha, false, -0.0});
}
INLINE bool goes_as_dots(const GemmCall& g) { return !Set::fused || g.beta == 0 || g.beta == 1; }

// Streams a product as far as a Format (packed.hpp) has whole panels of its large operand. Returns the rest.
template <class Format>
INLINE GemmCall stream_tiles(const GemmCall& g, idx depth) {
  if (!is_streamed(g, depth)) return g;
  if (g.m > g.n || !is_thin(g)) {
    // Tiles of full height have one chain. Below four steps all have.
    const GemmCall whole = g.rows(0, g.k < 4 ? g.m : round_down(g.m, Format::mr));
    if (!is_streamed(whole, depth)) return g;
    stream(as_blocks(whole), depth);
    return g.rows(whole.m, g.m - whole.m);
  }
  const GemmCall whole = g.columns(0, round_down(g.n, Format::nr));
  if (!is_thin(whole)) return g;
  constexpr Panel wide = Format::Columns::widest;
  idx single = 0;  // the first rows, which have one chain
  Format::Rows::each(
      g.m, [&]<Panel P>(idx, idx rows) { single += Format::chains(P, wide).count == 1 ? rows : 0; });
  if (single > 0) stream(as_blocks(whole.rows(0, single)), depth);
  if constexpr (Format::chains({1}, wide).count == 2)
    if (single < g.m) ThinProduct::multiply<two_chains>(as_blocks(whole.rows(single, g.m - single)), depth);
  return g.columns(whole.n, g.n - whole.n);
}

}  // namespace
