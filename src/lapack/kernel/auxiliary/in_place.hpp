// A product that overwrites one of its factors, as when the vectors of an eigenproblem are transformed back.
#pragma once

#include "base/team.hpp"
#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {

// C := W C (Left) or C W, for a square W and a C of m x n. `room` holds a copy of `lines` columns (Left) or
// rows of C.
inline void multiply_in_place(Side side, idx m, idx n, CMat w, DMat c, idx lines, DMat room) {
  for (const Span some : Steps{{1, side == Left ? n : m}, lines}) {
    const idx rows = side == Left ? m : some.n, columns = side == Left ? some.n : n;
    const DMat part = side == Left ? c.from(1, some.from) : c.from(some.from, 1);
    dlacpy('A', rows, columns, part, room);
    if (side == Left) blas::dgemm(NoTrans, NoTrans, rows, columns, m, 1, w, room, 0, part);
    else blas::dgemm(NoTrans, NoTrans, rows, columns, n, 1, room, w, 0, part);
  }
}

}  // namespace lapack
