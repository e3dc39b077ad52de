// The sums of a product in cells of 12 x 4, which may go on in another thread (blas/thread/relay.hpp).
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/gemm_sums.hpp"

namespace {

[[maybe_unused]] void pack_cells(idx lines, idx steps, CMat x, bool across, double factor, bool narrow,
                                 double* panels) {
  const auto scaled = [=](auto v) { return factor * v; };
  const Lines from{x.p, x.ld, across};
  if (narrow) pack<Panels<Panel{blas::cell_width, 1}>>(lines, steps, from, panels, steps, scaled);
  else pack<Panels<Panel{blas::cell_height, 1}>>(lines, steps, from, panels, steps, scaled);
}

template <int H, int W, Chains Order>
[[gnu::noinline]] void add_tile(idx steps, const double* a, const double* b, double* sums) {
  constexpr int height = blas::cell_height, width = blas::cell_width;
  const DMat cell{sums, height};
  Tile<H, W> t = read<H, W>(cell);
  // The panels come from the second cache.
  multiply_in_chains<Order>(t, steps, a, height, b, width, 1, [=](idx l) INLINED {
    for (int i = 0; i < 4 * height; i += 8) __builtin_prefetch(a + l * height + i + 192);
    for (int i = 0; i < 4 * width; i += 8) __builtin_prefetch(b + l * width + i + 96);
  });
  write(t, H, W, cell, [](auto, auto sum) { return sum; });
}

[[maybe_unused]] void add_to_cell(blas::Sum sum, idx rows, idx columns, idx steps, const double* a,
                                  const double* b, double* sums) {
  constexpr Chains halves{2, 4};
  const bool high = rows > 8;
  if (sum == blas::InHalves)
    for (idx j = 0; j < columns; j += 2)
      (high ? add_tile<12, 2, halves> : add_tile<8, 2, halves>)(steps, a, b + j,
                                                                sums + j * blas::cell_height);
  else if (columns > 2) (high ? add_tile<12, 4, Chains{}> : add_tile<8, 4, Chains{}>)(steps, a, b, sums);
  else (high ? add_tile<12, 2, Chains{}> : add_tile<8, 2, Chains{}>)(steps, a, b, sums);
}

}  // namespace
