// Singular values and vectors of bidiagonal matrices with diagonal d and e beside it, to high relative
// accuracy.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// The singular values of [f g; 0 h].
void dlas2(double f, double g, double h, double& ssmin, double& ssmax);
// The same with signs, and the rotations of [csl snl; -snl csl] [f g; 0 h] [csr -snr; snr csr] = diag(ssmax,
// ssmin).
void dlasv2(double f, double g, double h, double& ssmin, double& ssmax, double& snr, double& csr, double& snl,
            double& csl);

}  // namespace lapack
