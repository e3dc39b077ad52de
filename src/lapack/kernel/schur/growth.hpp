// How much scaling has magnified the errors of eigenvalues, for drivers that find no vectors.
//
// Balancing makes (A', B') = L (A, B) R, which a driver reduces to Q (H, T) Z'. Its rounding errors are as
// large as those of A' - w B'. What they do to an eigenvalue w, whose vectors are x and y there, a change of
// A - w B would do that is larger in proportion by
//
//     |A' - w B'| |x| |y| / (|A - w B| |R x| |L y|)
//
// The vectors of H - w T are Z' x and Q' y, which are as long as x and y. For R x and L y it takes a few
// random combinations W of their entries: W R Z times Z' x is almost as long as R x. So a driver multiplies
// the few rows of W R and W L by Z and Q, as it would whole matrices if somebody wanted vectors.
#pragma once

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/schur/hessenberg_solver.hpp"
#include "serv/scratch.hpp"

namespace lapack::schur {

class Growth {
 public:
  static constexpr idx Rows = 8;

  // Times the order: what is too little to show in eigenvalues.
  static constexpr double harmless = 100;

  // For the rows ilo to ihi of a pencil with these norms, or of a matrix and no B; then T is I.
  Growth(idx ilo, idx ihi, CArray left, CArray right, double a_norm, double b_norm);
  explicit operator bool() const { return bool(memory_); }

  // W L and W R. Columns 1 to ilo - 1 are there too, but don't count.
  DMat left_rows() const { return rows_; }
  DMat right_rows() const { return rows_.from(Rows + 1, 1); }
  // Multiplies W L by the Q of a QR factorization.
  void multiply_left(CMat reflectors, CArray tau) const;
  void keep(CMat h, CMat t) const;
  // The same for a matrix as dgehrd leaves it, with its reflectors.
  void keep_reduced(CMat a, CArray tau) const;

  // |x| |y| / (|R x| |L y|) for an eigenvalue with beta |A'| + |w| |B'| = 1.
  double of(Eigenvalue value);

 private:
  double error(Parts x, Parts y) const;

  const idx first_, n_;
  const bool pencil_;
  const idx length_;
  const Scratch<double> memory_;
  HessenbergSolver solver_;
  DMat rows_{}, vectors_{};
  DArray row_norms_{};
};

}  // namespace lapack::schur
