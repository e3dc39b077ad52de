// Inverse iteration with a pencil in Hessenberg form, where a step takes n^2 operations.
#pragma once

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/schur/eigenvalue.hpp"

namespace lapack::schur {

// Without T it is I.
struct Hessenberg {
  static constexpr idx room = 7;  // numbers that `solve` takes for each row

  idx n;
  DMat h, t{};

  // With its rows and columns in reverse order the transpose has Hessenberg form too.
  void transpose() const;

  // x := a multiple of the solution of (beta H - w T) x = b, which x holds. With `choose` each entry of b
  // becomes a number of modulus 1 that enlarges the solution.
  void solve(Eigenvalue value, bool choose, Parts x, Work rest) const;

 private:
  void form_column(Eigenvalue value, idx j, Parts to) const;
};

// A = Q H Z' and B = Q T Z' for the pencil, or its transpose for left vectors.
class HessenbergForm {
 public:
  static constexpr idx room = 2 + Hessenberg::room;  // numbers that a step takes for each row

  HessenbergForm(Side side, idx n, CMat a, CMat b);
  explicit operator bool() const { return bool(memory_); }

  // The right-hand side of a step: x up to a rotation; B x, with which an eigenvector leads to itself; or
  // what enlarges y most, beginning with x, which may be 0.
  enum Start { Vector, Image, Chosen };

  // y := the vector to which one step leads from x.
  void step(Eigenvalue value, Start start, Parts x, Parts y, Work rest) const;

 private:
  const idx n_, length_;
  const Scratch<double> memory_;
  Hessenberg inner_{n_, {}};
  DMat back_{};
};

}  // namespace lapack::schur
