// The orthogonal factorizations A = QR, QL, LQ and RQ. The triangle takes the place of A, and Q stands beside
// it as min(m, n) reflectors (reflectors/block.hpp), with their factors in tau.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// A reflector at a time, with n (QR, QL) or m elements of work.
Info dgeqr2(idx m, idx n, DMat a, DArray tau, DArray work);
Info dgeql2(idx m, idx n, DMat a, DArray tau, DArray work);
Info dgelq2(idx m, idx n, DMat a, DArray tau, DArray work);
Info dgerq2(idx m, idx n, DMat a, DArray tau, DArray work);

}  // namespace lapack
