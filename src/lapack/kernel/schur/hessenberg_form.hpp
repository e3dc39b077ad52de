// Inverse iteration with a pencil in Hessenberg form, where a step takes n^2 operations.
#pragma once

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/schur/eigenvalue.hpp"

namespace lapack::schur {

// A = Q H Z' and B = Q T Z' for the pencil, or its transpose for left vectors.
class HessenbergForm {
 public:
  static constexpr idx room = 9;  // numbers that a step takes for each row

  HessenbergForm(Side side, idx n, CMat a, CMat b);
  explicit operator bool() const { return bool(memory_); }

  // y := the vector to which one step leads from x. With `choose` the step enlarges y by changing x, which
  // may be 0.
  void step(Eigenvalue value, bool choose, Parts x, Parts y, Work rest) const;

 private:
  void form_column(Eigenvalue value, idx j, Parts to) const;
  void solve(Eigenvalue value, bool choose, Parts x, Work rest) const;

  const idx n_, length_;
  const Scratch<double> memory_;
  DMat h_{}, t_{}, back_{};
};

}  // namespace lapack::schur
