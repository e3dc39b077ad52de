// Eigenvalues as numbers beside the norms of their pencil.
#pragma once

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
  CArray re, im, beta{};

  idx columns(idx j) const { return im(j) > 0 && j < count ? 2 : 1; }

  // With beta |A| + |w| |B| = 1. A matrix without B has the norms |A| and 0.
  Eigenvalue scaled(idx j, double a_norm, double b_norm) const {
    const double own_beta = beta.p ? beta(j) : 1;
    const Complex w(re(j), im(j));
    const double size = own_beta * a_norm + modulus(w) * b_norm;
    return size > 0 ? Eigenvalue{own_beta / size, w / size} : Eigenvalue{0, 0};
  }
};

}  // namespace lapack::schur
