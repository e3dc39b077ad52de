// Dot products and sums of magnitudes. Their orders are facts of the kernel set.
#pragma once

#include "level1_facts.hpp"

namespace {

INLINE bool contiguous(CVec x, bool needs_grid) {
  if (needs_grid && !on_grid(x.p) && !reproducible()) return false;
  return x.inc == 1 || (x.inc == -1 && Level1Facts::upwards);
}

double xddot(idx n, CVec x, CVec y) {
  if (n < 1) return 0;
  constexpr bool needs_grid = Level1Facts::dot_needs_grid;
  if (x.inc == y.inc && contiguous(x, needs_grid) && contiguous(y, needs_grid))
    return Level1Facts::dot(Products<Contiguous>{{x.p}, {y.p}}, n);
  return Level1Facts::dot(Products<CVec>{x.first(n), y.first(n)}, n);
}
double dasum(idx n, CVec x) {
  if (n < 1) return 0;
  if (contiguous(x, Level1Facts::asum_needs_grid)) return Level1Facts::asum(Magnitudes<Contiguous>{{x.p}}, n);
  const Magnitudes<CVec> terms{x.first(n)};
  return x.inc == 0 ? one_by_one(terms, n) : Level1Facts::asum(terms, n);
}
// The products of single precision are exact, so only the order of the sum counts.
double xdsdot(idx n, Vec<const float> x, Vec<const float> y) {
  if (n < 1) return 0;
  if (Level1Facts::singles_upwards && x.inc < 0 && y.inc < 0) x.inc = -x.inc, y.inc = -y.inc;
  if (x.inc == 1 && y.inc == 1) return Level1Facts::dsdot(Products<Run<const float>>{{x.p}, {y.p}}, n);
  return Level1Facts::dsdot(Products<Vec<const float>>{x.first(n), y.first(n)}, n);
}

}  // namespace
