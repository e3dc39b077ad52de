// Sums of lines that meet a panel, where a driver forms many pieces as one (blas/thread/panels.hpp).
#pragma once

#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"
#include "blas/kernel/gemm_sums.hpp"

namespace {

// The factor goes into the packed values, so the sums formed from this panel need none of their
// own.
[[maybe_unused]] void pack_panel(idx lines, idx steps, CMat x, bool across, double factor, double* panel) {
  // The fetches reach `steps` doubles past what is packed now, one for every 8 doubles of a line.
  if (!across)  // what comes from memory is asked for a block ahead
    for (idx i = 0; i < lines; ++i)
      for (idx l = 0; l < steps; l += 8) __builtin_prefetch(x.p + i * x.ld + steps + l);
  pack_panel<Panel{blas::panel_width, 1}>(lines, steps, {x.p, x.ld, across}, panel,
                                          [=](auto v) { return factor * v; });
}

// W lines meet a panel, whose own lie in the lanes.
template <int W, blas::Sum S, bool Contiguous>
[[gnu::noinline]] void add_beside(idx steps, const double* panel, const double* const* line, idx apart,
                                  double* totals) {
  constexpr int width = blas::panel_width;
  // Stands where the tile code expects a pointer to B: index j picks a line, and + moves all W
  // lines through one shared offset.
  struct Values {
    const double* of[W];
    idx at = 0;
    INLINE double operator[](idx j) const { return *(of[j] + at); }
    INLINE Values operator+(idx on) const {
      Values v = *this;
      v.at += on;
      return v;
    }
  } values;
  for (int j = 0; j < W; ++j) values.of[j] = line[j];
  Tile<width, W> t{};
  const DMat c{totals, width};
  // InOne carries on the chain that `totals` holds, so the write below replaces it. The other
  // orders start from zero and are added, so `totals` must hold valid values in every case.
  if (S == blas::InOne) t = read<width, W>(c);
  multiply_in_chains<S == blas::InHalves ? Chains{2, 4} : Chains{}>(t, steps, panel, width, values,
                                                                    Contiguous ? 1 : apart, 1);
  write(t, width, W, c, [](auto old, auto sum) { return S == blas::InOne ? sum : old + sum; });
}

template <blas::Sum S, bool Contiguous>
void add_in_tiles(idx lines, idx steps, const double* panel, const double* const* line, idx apart,
                  double* totals) {
  // As many sums as find room in the registers, in tiles of the same width.
  constexpr int most = (Set::lanes == 8 ? 8 : 6) / (S == blas::InHalves ? 2 : 1);
  // Entry w - 1 takes w lines, hence `own - 1` below.
  constexpr auto tiles = []<int... W>(Indices<int, W...>) {
    struct {
      decltype(&add_beside<1, S, Contiguous>) add[most];
    } all{{add_beside<W + 1, S, Contiguous>...}};
    return all;
  }(__make_integer_seq<Indices, int, most>{});
  // Spreads the lines evenly: with most = 6, 8 lines go as 4 + 4, not 6 + 2. `own` stays within 1
  // to `most`, and no lines means no pass.
  for (idx left = (lines + most - 1) / most; left > 0; --left) {
    const idx own = (lines + left - 1) / left;
    tiles.add[own - 1](steps, panel, line, apart, totals);
    lines -= own, line += own, totals += own * blas::panel_width;
  }
}

// `totals` holds panel_width sums for each line, one line after the other.
[[maybe_unused]] void add_to_lines(blas::Sum sum, idx lines, idx steps, const double* panel,
                                   const double* const* line, idx apart, double* totals) {
  const auto add = [=]<bool Contiguous>() {
    const auto add = sum == blas::InOne      ? add_in_tiles<blas::InOne, Contiguous>
                     : sum == blas::InHalves ? add_in_tiles<blas::InHalves, Contiguous>
                                             : add_in_tiles<blas::InBlocks, Contiguous>;
    add(lines, steps, panel, line, apart, totals);
  };
  // A distance of 1 becomes a constant in the tiles.
  if (apart == 1) add.template operator()<true>();
  else add.template operator()<false>();
}

}  // namespace
