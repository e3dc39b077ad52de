// The arithmetic of the QZ iteration on blocks of order 2 and 3.
#pragma once

#include "lapack/kernel/generalized/pencil.hpp"

namespace lapack::schur {

// v := the first column of (M - s1)(M - s2) for M = H inv(T) in the active block, up to a factor. The shifts
// are the eigenvalues of its last two rows. The scales bring H and T to size 1.
void first_column_of_double_shift(CMat h, CMat t, Block active, double h_scale, double t_scale,
                                  double (&v)[3]);

// The reflector from the right that clears T(j + 1, j) and T(j + 2, j).
Turn opposite_reflector(CMat t, idx j);

// The two betas of a complex pair at row k, under which T is diagonal: the moduli of the diagonal that T
// would have in the complex Schur form.
void betas_of_pair(CMat h, CMat t, idx k, const PairOfValues& w, double* beta);

}  // namespace lapack::schur
