#pragma once

#include "lapack/base/check.hpp"
#include "lapack/kernel/schur/complex.hpp"

namespace lapack::schur {

// beta H - w T with a triangular T, or beta H - w without one.
struct HessenbergPencil {
  CMat h, t{};
  double beta = 1;
};

// dlaein for such a pencil, with a limit for the vectors that it may begin with.
Info iterate_inversely(bool rightv, bool noinit, idx n, HessenbergPencil pencil, Complex w, DArray vr,
                       DArray vi, DMat b, DArray work, double eps3, double smlnum, double bignum,
                       idx attempts);

}  // namespace lapack::schur
