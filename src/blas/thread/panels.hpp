// Some steps of a product, as the tiles of a set read them: eight lines of one side lie in a panel, and lines
// of the other side meet it.
#pragma once

#include <cstdint>

#include "blas/drivers.hpp"
#include "blas/kernel/gemm_sums.hpp"
#include "blas/thread/product.hpp"

namespace blas {

// One for each thread, for what another one has just written comes slowly.
class Panels {
 public:
  static constexpr idx most_lines = 256;

  // The numbers that its copies take: both operands, with and without the factor alpha.
  static idx room(idx lines, idx steps, double alpha) { return (alpha == 1 ? 2 : 4) * size(lines, steps); }
  // For up to as many lines on a side and as many steps.
  Panels(double* area, idx lines, idx steps) : size_(size(lines, steps)), area_(area) {}

  // From now on these steps, which begin at `from`. The second product of an update has the operands of the
  // first, exchanged: what is copied serves both.
  void take(const GemmCall& steps, idx from, bool exchanged);

  // Adds some of these steps to the eight sums of each line. The panel begins at row `panel`, and the lines
  // are columns; or, `across`, the other way round. No steps: only makes the copies.
  void add(Sum sum, bool across, idx panel, const std::uint8_t* lines, idx n, Span steps, double* totals);

 private:
  static idx size(idx lines, idx steps) { return round_up(lines, panel_width) * steps; }
  const double* copy(bool column, double factor, idx line);

  const GemmSums& kernel_ = *kernel_table<Gemm>().sums;
  const idx size_;
  double* const area_;
  GemmCall g_;
  idx from_ = -1;
  bool exchanged_ = false;
  bool copied_[2][2][most_lines / panel_width];
};

}  // namespace blas
