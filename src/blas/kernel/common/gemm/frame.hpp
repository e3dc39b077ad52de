// The product of the sets and variants whose tiles take only a part of it: what they leave over goes without
// packing.
#pragma once

#include "blas/drivers.hpp"
#include "blas/kernel/common/gemm/in_passes.hpp"
#include "blas/kernel/common/gemm/unblocked.hpp"
#include "blas/kernel/kernels.hpp"
#include "serv/services.hpp"

namespace {

// Promised: how a product is cut. Sums of their own meet at the cuts.
struct Cuts {
  idx rows, columns;         // the tiles take whole multiples of these
  idx depth;                 // of a block
  bool last_first = false;   // the last block, which may be short, comes before the others
  bool rest_in_one = false;  // the rows left over sum alike whether their depth is cut or not
};

// A last block that comes first turns the depth round by its length.
INLINE idx steps_ahead(idx k, const Cuts& cut) {
  return cut.last_first && k > cut.depth ? (k - 1) % cut.depth + 1 : 0;
}

// As many lines of a length as fill half a megabyte, which the second cache holds; a multiple of 16.
INLINE idx lines_kept_near(idx length) { return max<idx>(round_down((1 << 16) / length, 16), 16); }

// What tiled() gives with the tiles of sse.hpp, for a product that is streamed. False: this is none.
template <class Rest>
INLINE bool streamed(const GemmCall& g, const Cuts& cut, Rest rest) {
  GemmCall whole = g.rows(0, g.m - g.m % cut.rows);
  if (!is_streamed(whole, cut.depth)) return false;
  if (const idx last = steps_ahead(g.k, cut)) {
    stream(as_blocks(whole.steps(g.k - last, last)), last);
    whole = whole.steps(0, g.k - last), whole.beta = 1;
  }
  if (whole.m == g.m) {
    stream(as_blocks(whole), cut.depth);
    return true;
  }

  // A large B is taken in parts, so that the other rows meet it while it is near. With its
  // columns along the depth, the packed tiles do that better from four rows on.
  const bool large_b = is_thin(whole) && whole.m < g.n;
  if (large_b && g.tb == NoTrans && whole.m >= 4) return false;
  const idx steps = large_b && g.tb != NoTrans ? cut.depth : g.k;
  const idx strip = large_b ? lines_kept_near(steps) : g.n;
  for (idx j = 0, width; j < g.n; j += width) {
    width = g.n - j < strip + 16 ? g.n - j : strip;
    for (idx from = 0; from < g.k; from += steps) {
      GemmCall part = g.columns(j, width).steps(from, min(g.k - from, steps));
      if (from > 0) part.beta = 1;
      stream(as_blocks(part.rows(0, whole.m)), cut.depth);
      const GemmCall left = part.rows(whole.m, g.m - whole.m);
      apply_beta(left);
      const idx depth = cut.rest_in_one ? left.k : cut.depth;
      for (idx l = 0; l < left.k; l += depth) rest(left.steps(l, min(left.k - l, depth)));
    }
  }
  return true;
}

// The tiles over the first `rows` rows of a product, block by block; rest(block) adds the other rows. Only A
// is packed.
template <class Rest>
struct TiledProduct {
  // A strip of C stays in the second cache between its scaling and its tiles, and a strip of B between the
  // tiles and the rest.
  static constexpr idx strip = 32;

  const GemmCall& g;
  const blas::GemmTiles& tiles;
  const Rest& rest;
  const idx rows, depth, last;      // `last`: the steps that come first
  const idx mb = height(tiles.mr);  // of a block of A

  // Half a megabyte of A stays in the second cache. With one strip only, the time goes into reading A, and
  // the cache is wanted for the rows that come next.
  idx height(idx mr) const {
    const idx packed_most = g.n > strip ? 1 << 16 : 1 << 14;
    idx mb = round_up(rows, mr);
    if (mb * depth > packed_most) mb = max(round_down(packed_most / depth, mr), mr);
    return min(mb, round_down(2048, mr));
  }

  // Some rows and columns over a block of the depth, which comes after `done` steps. `has_a`: the copy is
  // there from an earlier turn.
  INLINE void multiply(idx done, const GemmCall& block, Span some, Span columns, bool has_a,
                       double* packed) const {
    idx i = some.from;
    do {
      const idx height = min(some.end() - i, mb), left = i + height == rows ? g.m - rows : 0;
      if (!has_a) tiles.pack(block.rows(i, height), packed);
      for (idx j = columns.from; j < columns.end(); j += strip) {
        const GemmCall part = block.columns(j, min(columns.end() - j, strip));
        if (done == 0) apply_beta(part.rows(i, height + left));
        if (height > 0) tiles.add(part.rows(i, height), packed);
        if (left > 0) rest(part.rows(rows, left));
      }
      i += height;
    } while (i < some.end());
  }
  INLINE GemmCall block_after(idx done) const {
    return done < last ? g.steps(g.k - last, last) : g.steps(done - last, min(g.k - done, depth));
  }
  INLINE void multiply_all(double* packed) const {
    for (idx done = 0; done < g.k;) {
      const GemmCall block = block_after(done);
      multiply(done, block, {0, rows}, {0, g.n}, false, packed);
      done += block.k;
    }
  }

  // Where one block of A holds all rows, the columns are shared, else the rows.
  bool by_columns() const { return rows <= mb; }
  Passes passes() const {
    return {by_columns() ? g.n : rows, by_columns() ? strip : mb,
            (last > 0) + count_blocks(g.k - last, depth), double(g.m) * double(g.n) * double(depth),
            8 * std::uint64_t(mb) * depth};
  }
  void multiply_lines(idx pass, Span lines, bool first, double* packed) const {
    const idx done = pass == 0 ? 0 : pass * depth - (last > 0 ? depth - last : 0);
    if (by_columns()) multiply(done, block_after(done), {0, rows}, lines, !first, packed);
    else multiply(done, block_after(done), lines, {0, g.n}, false, packed);
  }
  [[gnu::noinline]] void multiply_shared(double* packed) const {
    InPasses(*this, passes()).multiply_all(packed);
  }
};

// False, after one report under `name` and with C as it was, when there is no work memory.
template <class Rest>
INLINE bool tiled(const GemmCall& g, const blas::GemmTiles& tiles, const Cuts& cut, const char* name,
                  Rest rest) {
  if (tiles.streams && streamed(g, cut, rest)) return true;
  const TiledProduct<Rest> product{
      g, tiles, rest, g.m - g.m % cut.rows, min(g.k, cut.depth), steps_ahead(g.k, cut)};
  constexpr idx on_stack = 256;
  alignas(64) double corner[on_stack];
  const idx size = product.mb * product.depth;
  const bool small = size <= on_stack;
  double* const packed = small ? corner : static_cast<double*>(serv::allocate(8 * size, 128));
  if (!packed) return !serv::check_ptr(packed, name);
  if (worth_sharing(g.m, g.n, g.k)) product.multiply_shared(packed);
  else product.multiply_all(packed);
  if (!small) serv::deallocate(packed);
  return true;
}

// Adds a product to a C that has its beta already.
INLINE void add_unblocked(GemmCall g) {
  g.beta = 1;
  unblocked_brc(g);
}

// The columns that the tiles leave, each a product of A with a vector. Without a reproducibility mode the
// threaded driver would choose a kernel whose sums follow the addresses.
template <class S = Set>
void add_by_columns(const GemmCall& g, bool in_parts) {
  const bool by_driver = requires { S::leaves_columns_to_driver; } && reproducible();
  const auto gemv = by_driver ? blas::dgemv : blas::SET::level2.xdgemv;
  // On one thread the sums of def stay what they are when A is cut between its own columns, by sixteens. Then
  // several columns of C can meet a part while it is near.
  in_parts = in_parts && g.n > 1 && (!by_driver || serv::domain_get_max_threads(serv::BlasDomain) == 1);
  const idx length = g.ta == NoTrans ? g.m : g.k, columns = g.ta == NoTrans ? g.k : g.m;  // of A itself
  const idx most = in_parts ? lines_kept_near(length) : columns;
  for (idx from = 0; from < columns; from += most) {
    const idx count = min(columns - from, most);
    const GemmCall part = g.ta == NoTrans ? g.steps(from, count) : g.rows(from, count);
    for (idx j = 1; j <= g.n; ++j)
      gemv(g.ta, length, count, g.alpha, part.a, g.tb == NoTrans ? part.b.down(1, j) : part.b.right(j, 1), 1,
           part.c.down(1, j));
  }
}

// Without tiles, for thin products and without memory the whole product is unblocked.
INLINE void framed(const GemmCall& g, const blas::GemmTiles* tiles, const Cuts& cut) {
  if (g.m < 1 || g.n < 1) return;
  if (adds_nothing(g)) return apply_beta(g);
  const idx columns = round_down(g.n, cut.columns);
  if (!tiles || (columns > 0 && !tiled(g.columns(0, columns), *tiles, cut, "xdgemm", add_unblocked)))
    return after_beta(g, unblocked_brc, sequential_depth);
  if (columns < g.n) {
    const GemmCall left = g.columns(columns, g.n - columns);
    apply_beta(left);
    add_by_columns(left, tiles->streams);
  }
}

INLINE bool at_least(const GemmCall& g, idx m, idx n, idx k) { return g.m >= m && g.n >= n && g.k >= k; }

}  // namespace
