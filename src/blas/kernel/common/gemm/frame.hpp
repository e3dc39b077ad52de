// The product of the sets and variants whose tiles take only a part of it: what they leave over goes without
// packing.
#pragma once

#include "blas/drivers.hpp"
#include "blas/kernel/common/gemm/unblocked.hpp"
#include "blas/kernel/kernels.hpp"
#include "serv/services.hpp"

namespace {

// How a product is cut. Sums of their own meet at the cuts, so these are part of the result.
struct Cuts {
  idx rows, columns;        // the tiles take whole multiples of these
  idx depth;                // of a block
  bool last_first = false;  // the last block, which may be short, comes before the others
};

// Runs the tiles over the first `rows` rows of a product, block by block; rest(block) adds the other rows.
// Only A is packed. False, after one report under `name` and with C as it was, when there is no work memory.
template <class Rest>
INLINE bool tiled(const GemmCall& g, const blas::GemmTiles& tiles, const Cuts& cut, const char* name,
                  Rest rest) {
  // Half a megabyte of A stays in the second cache. So does a strip of C between its scaling and its tiles,
  // and a strip of B between the tiles and the rest. With one strip only, the time goes into reading A, and
  // the cache is wanted for the rows that come next.
  constexpr idx strip = 32, on_stack = 256;
  const idx packed_most = g.n > strip ? 1 << 16 : 1 << 14;
  const idx rows = g.m - g.m % cut.rows, depth = min(g.k, cut.depth);
  idx mb = round_up(rows, tiles.mr);
  if (mb * depth > packed_most) mb = max(round_down(packed_most / depth, tiles.mr), tiles.mr);
  mb = min(mb, round_down(2048, tiles.mr));

  alignas(64) double corner[on_stack];
  const bool small = mb * depth <= on_stack;
  double* const packed = small ? corner : static_cast<double*>(serv::allocate(8 * mb * depth, 128));
  if (!packed) return !serv::check_ptr(packed, name);

  // A last block that comes first turns the depth round by its length.
  const idx last = cut.last_first && g.k > depth ? (g.k - 1) % depth + 1 : 0;
  for (idx done = 0; done < g.k;) {
    const GemmCall block =
        done < last ? g.steps(g.k - last, last) : g.steps(done - last, min(g.k - done, depth));
    idx i = 0;
    do {
      const idx height = min(rows - i, mb), left = i + height == rows ? g.m - rows : 0;
      tiles.pack(block.rows(i, height), packed);
      for (idx j = 0; j < g.n; j += strip) {
        const GemmCall part = block.columns(j, min(g.n - j, strip));
        if (done == 0) apply_beta(part.rows(i, height + left));
        if (height > 0) tiles.add(part.rows(i, height), packed, j + strip >= g.n && i + height < rows);
        if (left > 0) rest(part.rows(rows, left));
      }
      i += height;
    } while (i < rows);
    done += block.k;
  }
  if (!small) serv::deallocate(packed);
  return true;
}

// Adds a product to a C that has its beta already.
INLINE void add_unblocked(GemmCall g) { g.beta = 1, unblocked_brc(g); }

// The columns that the tiles leave, each a product of A with a vector. Without a reproducibility mode the
// threaded driver would choose a kernel whose sums follow the addresses.
template <class S = Set>
void add_by_columns(const GemmCall& g) {
  const bool by_driver = requires { S::leaves_columns_to_driver; } && reproducible();
  const auto gemv = by_driver ? blas::dgemv : blas::SET::level2.xdgemv;
  const idx m = g.ta == NoTrans ? g.m : g.k, n = g.ta == NoTrans ? g.k : g.m;  // of A itself
  for (idx j = 1; j <= g.n; ++j)
    gemv(g.ta, m, n, g.alpha, g.a, g.tb == NoTrans ? g.b.down(1, j) : g.b.right(j, 1), 1, g.c.down(1, j));
}

// Without tiles, for thin products and without memory the whole product is unblocked.
INLINE void framed(const GemmCall& g, const blas::GemmTiles* tiles, const Cuts& cut) {
  if (g.m < 1 || g.n < 1) return;
  if (g.alpha == 0) return apply_beta(g);
  const idx columns = round_down(g.n, cut.columns);
  if (!tiles || (columns > 0 && !tiled(g.columns(0, columns), *tiles, cut, "xdgemm", add_unblocked)))
    return apply_beta(g), add_unblocked(g);
  if (columns < g.n) {
    const GemmCall left = g.columns(columns, g.n - columns);
    apply_beta(left), add_by_columns(left);
  }
}

INLINE bool at_least(const GemmCall& g, idx m, idx n, idx k) { return g.m >= m && g.n >= n && g.k >= k; }

}  // namespace
