// Every public LAPACK routine with a call of order n that succeeds. Its line puts it through all the tests
// of api/lapack_tables.cpp; lapack_call.hpp has the words.
#pragma once

#include "support/lapack_call.hpp"

namespace lapack_call {

#define ROUTINE(name, ...) \
  {#name, []([[maybe_unused]] int n) -> std::vector<Argument> { return {__VA_ARGS__}; }}
inline const Routine routines[]{
    // clang-format off
    // Arithmetic
    ROUTINE(dlabad, real(1e-300), real(1e300)),
    ROUTINE(disnan, real(1), truth),
    ROUTINE(dlaisnan, real(1), real(2), truth),
    ROUTINE(dlapy2, real(3), real(4), result),
    ROUTINE(dlapy3, real(1), real(2), real(2), result),
    ROUTINE(dladiv, real(1), real(2), real(3), real(4), real(0), real(0)),
    // Scaling, setting, copying
    ROUTINE(dlag2s, number(n), number(n), matrix(n, n), number(n), vector((n * n + 1) / 2), number(n), info),
    ROUTINE(dlat2s, option('U'), number(n), matrix(n, n), number(n), vector((n * n + 1) / 2), number(n), info),
    ROUTINE(dlascl, letter('G'), number(0), number(0), real(2), real(3), size(n), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dlaset, option('U'), number(n), number(n), real(2), real(3), matrix(n, n), number(n)),
    ROUTINE(dlacpy, option('U'), number(n), number(n), matrix(n, n), number(n), matrix(n, n), number(n)),
    // Norms
    ROUTINE(dlassq, number(n), vector(n), number(1), real(0), real(1)),
    ROUTINE(dlantp, option('I'), option('L'), option('U'), number(n), vector(n * (n + 1) / 2), scratch(n), result),
    ROUTINE(dlantb, option('I'), option('U'), option('N'), number(n), number(2), matrix(3, n), number(3), scratch(n), result),
    ROUTINE(dlanhs, option('I'), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlangb, option('I'), number(n), number(1), number(2), matrix(4, n), number(4), scratch(n), result),
    ROUTINE(dlansb, option('1'), option('L'), number(n), number(2), matrix(3, n), number(3), scratch(n), result),
    ROUTINE(dlangt, option('F'), number(n), vector(n - 1), vector(n), vector(n - 1), result),
    ROUTINE(dlange, option('F'), number(n), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlansy, option('F'), option('U'), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlantr, option('I'), option('U'), option('N'), number(n), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlansp, option('I'), option('U'), number(n), vector(n * (n + 1) / 2), scratch(n), result),
    ROUTINE(dlanst, option('I'), number(n), vector(n), vector(n - 1), result),
    // LU factors
    ROUTINE(dgetrf, size(n), size(n), matrix(n, n), ld(n), pivots(n), info),
    ROUTINE(dgetf2, size(n), size(n), matrix(n, n), ld(n), pivots(n), info),
    ROUTINE(dgetrs, letter('T'), size(n), size(n), matrix(n, n), ld(n), pivots(n), matrix(n, n), ld(n), info),
    ROUTINE(dgetri, size(n), matrix(n, n), ld(n), pivots(n), work, length(std::max(1, n)), info),
    ROUTINE(dgesv, size(n), size(n), matrix(n, n), ld(n), pivots(n), matrix(n, n), ld(n), info),
    ROUTINE(dlaswp, number(n), matrix(n, n), number(n), number(1), number(n), pivots(n), number(1)),
    ROUTINE(dgesvx, letter('E'), letter('N'), size(n), size(n), matrix(n, n), ld(n), matrix(n, n), ld(n), pivots(n), option('N'), vector(n), vector(n), matrix(n, n), ld(n), matrix(n, n), ld(n), real(0), vector(n), vector(n), scratch(4 * n), iscratch(n), info),
    ROUTINE(dgeequ, size(n), size(n), matrix(n, n), ld(n), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dgeequb, size(n), size(n), matrix(n, n), ld(n), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dlaqge, number(n), number(n), matrix(n, n), number(n), vector(n), vector(n), real(0.01), real(0.01), real(1), option('?')),
    ROUTINE(dgetc2, number(n), matrix(n, n), number(n), pivots(n), pivots(n), info),
    ROUTINE(dgesc2, number(n), matrix(n, n), number(n), vector(n), pivots(n), pivots(n), real(0)),
    // Triangular matrices
    ROUTINE(dtrtrs, letter('U'), letter('N'), letter('N'), size(n), size(n), matrix(n, n), ld(n), matrix(n, n), ld(n), info),
    ROUTINE(dtptrs, letter('U'), letter('T'), letter('N'), size(n), size(n), vector(n * (n + 1) / 2), matrix(n, n), ld(n), info),
    ROUTINE(dtbtrs, letter('L'), letter('N'), letter('U'), size(n), size(16), size(n), matrix(17, n), ld(17), matrix(n, n), ld(n), info),
    ROUTINE(dtrtri, letter('U'), letter('N'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dtrti2, letter('L'), letter('N'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dtptri, letter('U'), letter('N'), size(n), vector(n * (n + 1) / 2), info),
    ROUTINE(dlatrs, letter('U'), letter('N'), letter('N'), letter('N'), size(n), matrix(n, n), ld(n), vector(n), real(0), vector(n), info),
    ROUTINE(dlatps, letter('L'), letter('T'), letter('U'), letter('Y'), size(n), vector(n * (n + 1) / 2), vector(n), real(0), vector(n), info),
    ROUTINE(dlatbs, letter('U'), letter('T'), letter('N'), letter('N'), size(n), size(2), matrix(3, n), ld(3), vector(n), real(0), vector(n), info),
    // Condition estimates and error bounds
    ROUTINE(drscl, number(n), real(3), vector(n), number(1)),
    ROUTINE(dlacn2, number(n), vector(n), vector(n), pivots(n), real(0), number(0), pivots(3)),
    ROUTINE(dlacon, number(n), vector(n), vector(n), pivots(n), real(0), number(0)),
    ROUTINE(dgecon, letter('1'), size(n), matrix(n, n), ld(n), positive(7), real(0), scratch(4 * n), iscratch(n), info),
    ROUTINE(dtrcon, letter('I'), letter('U'), letter('N'), size(n), matrix(n, n), ld(n), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dtpcon, letter('O'), letter('L'), letter('N'), size(n), vector(n * (n + 1) / 2), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dtbcon, letter('1'), letter('U'), letter('N'), size(n), size(2), matrix(3, n), ld(3), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dgerfs, letter('N'), size(n), size(2), matrix(n, n), ld(n), matrix(n, n), ld(n), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dtrrfs, letter('U'), letter('N'), letter('N'), size(n), size(2), matrix(n, n), ld(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dtprfs, letter('L'), letter('T'), letter('N'), size(n), size(2), vector(n * (n + 1) / 2), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dtbrfs, letter('U'), letter('N'), letter('N'), size(n), size(2), size(2), matrix(3, n), ld(3), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    // clang-format on
};
#undef ROUTINE

}  // namespace lapack_call
