#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"condition", {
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
}};
// clang-format on
