#include "blas/thread/panels.hpp"

namespace blas {

void Panels::take(const GemmCall& steps, idx from, bool exchanged) {
  if (from != from_) __builtin_memset(copied_, 0, sizeof copied_);
  g_ = steps, from_ = from, exchanged_ = exchanged;
}

// The copy of a line, in that of its panel.
const double* Panels::copy(bool column, double factor, idx line) {
  const bool second = column != exchanged_, scaled = factor != 1;
  const idx panel = line / panel_width, first = panel * panel_width;
  double* const to = area_ + (2 * scaled + second) * size_ + first * g_.k;
  if (bool& there = copied_[second][scaled][panel]; !there) {
    const idx lines = min((column ? g_.n : g_.m) - first, panel_width);
    const CMat from = column ? g_.columns(first, lines).b : g_.rows(first, lines).a;
    kernel_.pack_panel(lines, g_.k, from, column ? g_.tb != NoTrans : g_.ta == NoTrans, factor, to);
    there = true;
  }
  return to + line % panel_width;
}

void Panels::add(Sum sum, bool across, idx panel, const std::uint8_t* lines, idx n, Span steps,
                 double* totals) {
  // Blocks have the factor in A, and a chain in B. A dot product waits for it.
  const bool dot = sum == InOne && g_.ta != NoTrans;
  const auto factor = [&](bool column) { return !dot && column == (sum == InOne) ? g_.alpha : 1; };
  // The lines are read where they are, unless they need a factor or compete for a few sets of each cache.
  const CMat x = across ? g_.a : g_.b;
  const bool contiguous = across ? g_.ta != NoTrans : g_.tb == NoTrans;
  const bool in_place = factor(!across) == 1 && (contiguous || x.ld % 128 != 0);
  const idx apart = !in_place ? panel_width : contiguous ? 1 : x.ld;
  const double* from[most_lines];
  for (idx i = 0; i < n; ++i)
    from[i] = steps.from * apart + (in_place ? x.p + lines[i] * (contiguous ? x.ld : 1)
                                             : copy(!across, factor(!across), lines[i]));
  const double* const own = copy(across, factor(across), panel) + steps.from * panel_width;
  if (steps.n > 0) kernel_.add_lines(sum, n, steps.n, own, from, apart, totals);
}

}  // namespace blas
