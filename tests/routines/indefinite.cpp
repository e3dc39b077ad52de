#include "support/lapack_definite.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"indefinite", {
    ROUTINE(dsytrf, letter('L'), size(n), matrix(n, n), ld(n), pivots(n), work, length(1), info).with_progress(),
    ROUTINE(dsytf2, letter('U'), size(n), matrix(n, n), ld(n), pivots(n), info),
    ROUTINE(dlasyf, option('U'), number(n), number(4), number(-7), matrix(n, n), number(n), pivots(n), scratch(4 * n), number(n), info),
    ROUTINE(dsptrf, letter('U'), size(n), packed_upper(n), pivots(n), info).with_progress(),
    ROUTINE(dsytrs, letter('L'), size(n), size(40), matrix(n, n), ld(n), pivots(n), matrix(n, 40), ld(n), info),
    ROUTINE(dsptrs, letter('U'), size(n), size(40), packed_upper(n), pivots(n), matrix(n, 40), ld(n), info),
    ROUTINE(dsytri, letter('U'), size(n), matrix(n, n), ld(n), pivots(n), scratch(n), info),
    ROUTINE(dsptri, letter('U'), size(n), packed_upper(n), pivots(n), scratch(n), info),
    ROUTINE(dsysv, letter('U'), size(n), size(9), matrix(n, n), ld(n), pivots(n), matrix(n, 9), ld(n), work, length(1), info),
    ROUTINE(dspsv, letter('U'), size(n), size(9), packed_upper(n), pivots(n), matrix(n, 9), ld(n), info),
    ROUTINE(dsycon, letter('L'), size(n), matrix(n, n), ld(n), pivots(n), positive(7), real(0), scratch(2 * n), iscratch(n), info),
    ROUTINE(dspcon, letter('U'), size(n), packed_upper(n), pivots(n), positive(7), real(0), scratch(2 * n), iscratch(n), info),
    ROUTINE(dsyrfs, letter('L'), size(n), size(2), matrix(n, n), ld(n), matrix(n, n), ld(n), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dsprfs, letter('U'), size(n), size(2), packed_upper(n), packed_upper(n), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dsysvx, letter('N'), letter('L'), size(n), size(2), matrix(n, n), ld(n), matrix(n, n), ld(n), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), work, least(3 * n), iscratch(n), info),
    ROUTINE(dspsvx, letter('N'), letter('U'), size(n), size(2), packed_upper(n), packed_upper(n), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dsyequb, letter('U'), size(n), matrix(n, n), ld(n), vector(n), real(0), real(0), scratch(3 * n), info),
}};
// clang-format on
