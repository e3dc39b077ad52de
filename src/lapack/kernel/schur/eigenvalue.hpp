// Eigenvalues as numbers beside the norms of their pencil.
#pragma once

#include <limits>

#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/schur/complex.hpp"

namespace lapack::schur {

// beta A x = w B x
struct Eigenvalue {
  double beta;
  Complex w;
};

// A number of eigenvalues (re + i im) / beta; without beta it is 1. Both of a pair stand side by side, that
// with im > 0 first, and share its vector, which takes two columns.
struct Values {
  idx count;
  DArray re, im, beta{};

  idx columns(idx j) const { return im(j) > 0 && j < count ? 2 : 1; }

  // With beta |A| + |w| |B| = 1. A matrix without B has the norms |A| and 0.
  Eigenvalue scaled(idx j, double a_norm, double b_norm) const {
    const double own_beta = beta.p ? beta(j) : 1;
    const Complex w(re(j), im(j));
    const double size = own_beta * a_norm + modulus(w) * b_norm;
    return size > 0 ? Eigenvalue{own_beta / size, w / size} : Eigenvalue{0, 0};
  }
};

// Of n eigenvalues re + i im, when their matrix was scaled into range. An imaginary part must not underflow
// to 0: two real values would be left of a pair, with the two parts of its vector. A zero comes without a
// sign.
inline void undo_scaling(const IntoRange& range, idx n, DArray re, DArray im) {
  if (range) {
    const double least = range.scaled / range.norm * std::numeric_limits<double>::denorm_min();
    for (idx i = 1; i <= n; ++i)
      if (im(i) != 0 && std::abs(im(i)) < least) im(i) = sign(least, im(i));
    range.undo(n, re), range.undo(n, im);
  }
  for (idx i = 1; i <= n; ++i) re(i) += 0;
}

}  // namespace lapack::schur
