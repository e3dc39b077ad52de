// Eigenvectors that balancing has spoiled.
//
// Balancing makes small eigenvalues accurate. But the vectors of the balanced matrix have errors of their
// own, and its factors magnify some of these, in nearly triangular matrices up to 1 / eps times. Those
// vectors are found again, by inverse iteration with the matrix as it was.
//
// Where the part above the diagonal is heavy, as in a Hessenberg matrix of ones, balancing can spoil the
// eigenvalues too. Then no vector suits them, and the matrix must be solved without scaling.
#pragma once

#include <optional>

#include "lapack/kernel/schur/complex.hpp"
#include "serv/scratch.hpp"

namespace lapack::schur {

// The eigenvalues (re + i im) / beta; without beta it is 1.
struct Values {
  CArray re, im, beta{};
};

class Mending {
 public:
  // Keeps a copy of the pencil (A, B) if the factors that turn it into `balanced` can do harm. For a single
  // matrix there is no B, and no left factors: they are 1 / right.
  Mending(idx n, CMat a, CMat b, CMat balanced_a, CMat balanced_b, idx ilo, idx ihi, CArray left,
          CArray right);

  // V holds the vectors of one side. False if the values are spoiled too.
  bool mend(Side side, Values values, DMat v) const;

  // Gives the copy back.
  void restore(DMat a, DMat b = {}) const;

 private:
  const idx n_;
  std::optional<Scratch<double>> memory_;
  DMat a_{}, b_{};
  double a_norm_ = 0, b_norm_ = 0;
};

}  // namespace lapack::schur
