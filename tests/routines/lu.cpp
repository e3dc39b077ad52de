#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"lu", {
    ROUTINE(dgetrf, size(n), size(n), matrix(n, n), ld(n), pivots(n), info).with_progress(),
    ROUTINE(dgetf2, size(n), size(n), matrix(n, n), ld(n), pivots(n), info),
    ROUTINE(dgetrs, letter('T'), size(n), size(n), matrix(n, n), ld(n), pivots(n), matrix(n, n), ld(n), info),
    ROUTINE(dgetri, size(n), matrix(n, n), ld(n), pivots(n), work, least(n), info),
    ROUTINE(dgesv, size(n), size(n), matrix(n, n), ld(n), pivots(n), matrix(n, n), ld(n), info),
    ROUTINE(dlaswp, number(n), matrix(n, n), number(n), number(1), number(n), pivots(n), number(1)),
    ROUTINE(dgesvx, letter('E'), letter('N'), size(n), size(n), matrix(n, n), ld(n), matrix(n, n), ld(n), pivots(n), option('N'), vector(n), vector(n), matrix(n, n), ld(n), matrix(n, n), ld(n), real(0), vector(n), vector(n), scratch(4 * n), iscratch(n), info),
    ROUTINE(dgeequ, size(n), size(n), matrix(n, n), ld(n), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dgeequb, size(n), size(n), matrix(n, n), ld(n), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dlaqge, number(n), number(n), matrix(n, n), number(n), vector(n), vector(n), real(0.01), real(0.01), real(1), option('?')),
    ROUTINE(dgetc2, number(n), matrix(n, n), number(n), pivots(n), pivots(n), info),
    ROUTINE(dgesc2, number(n), matrix(n, n), number(n), vector(n), pivots(n), pivots(n), real(0)),
}};
// clang-format on
