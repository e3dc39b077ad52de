#include "support/lapack_definite.hpp"

using namespace lapack_call;

// No two pivots come near each other, so every route takes them in the same order.
static Argument definite(int n) {
  return matrix(n, n).filled([](long i, long j) { return dominant_entry(i - j) + (i == j ? double(i) : 0); });
}

// clang-format off
static const Family family{"cholesky", {
    ROUTINE(dpotrf, letter('L'), size(n), matrix(n, n), ld(n), info).with_progress(),
    ROUTINE(dpotf2, letter('U'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dpocon, letter('U'), size(n), matrix(n, n), ld(n), positive(7), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpptrf, letter('U'), size(n), packed_upper(n), info).with_progress(),
    ROUTINE(dppcon, letter('U'), size(n), packed_upper(n), positive(7), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpbtrf, letter('L'), size(n), size(70), band_matrix(71, n, 0), ld(71), info).with_progress(),
    ROUTINE(dpbtf2, letter('U'), size(n), size(2), band_matrix(3, n, 2), ld(3), info),
    ROUTINE(dpbstf, letter('U'), size(n), size(4), band_matrix(5, n, 4), ld(5), info),
    ROUTINE(dpbcon, letter('L'), size(n), size(2), band_matrix(3, n, 0), ld(3), positive(7), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpstrf, letter('L'), size(n), definite(n), ld(n), pivots(n), number(-7), real(-1), scratch(2 * n), info),
    ROUTINE(dpstf2, letter('U'), size(n), definite(n), ld(n), pivots(n), number(-7), real(-1), scratch(2 * n), info),
    ROUTINE(dpotrs, letter('U'), size(n), size(9), matrix(n, n), ld(n), matrix(n, 9), ld(n), info),
    ROUTINE(dpptrs, letter('U'), size(n), size(14), packed_upper(n), matrix(n, 14), ld(n), info),
    ROUTINE(dpbtrs, letter('L'), size(n), size(20), size(9), band_matrix(21, n, 0), ld(21), matrix(n, 9), ld(n), info),
    ROUTINE(dpotri, letter('L'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dpptri, letter('U'), size(n), packed_upper(n), info),
    ROUTINE(dposv, letter('L'), size(n), size(9), matrix(n, n), ld(n), matrix(n, 9), ld(n), info),
    ROUTINE(dppsv, letter('U'), size(n), size(9), packed_upper(n), matrix(n, 9), ld(n), info),
    ROUTINE(dpbsv, letter('L'), size(n), size(2), size(9), band_matrix(3, n, 0), ld(3), matrix(n, 9), ld(n), info),
    ROUTINE(dporfs, letter('L'), size(n), size(2), matrix(n, n), ld(n), matrix(n, n), ld(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpprfs, letter('U'), size(n), size(2), packed_upper(n), packed_upper(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpbrfs, letter('L'), size(n), size(2), size(2), band_matrix(3, n, 0), ld(3), band_matrix(3, n, 0), ld(3), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpoequ, size(n), matrix(n, n), ld(n), vector(n), real(0), real(0), info),
    ROUTINE(dpoequb, size(n), matrix(n, n), ld(n), vector(n), real(0), real(0), info),
    ROUTINE(dppequ, letter('U'), size(n), packed_upper(n), vector(n), real(0), real(0), info),
    ROUTINE(dpbequ, letter('L'), size(n), size(2), band_matrix(3, n, 0), ld(3), vector(n), real(0), real(0), info),
    ROUTINE(dlaqsy, option('U'), number(n), matrix(n, n), number(n), vector(n), real(0.01), real(1), option('?')),
    ROUTINE(dlaqsp, option('U'), number(n), packed_upper(n), vector(n), real(0.01), real(1), option('?')),
    ROUTINE(dlaqsb, option('L'), number(n), number(2), matrix(3, n), number(3), vector(n), real(0.01), real(1), option('?')),
    ROUTINE(dposvx, letter('E'), letter('U'), size(n), size(2), matrix(n, n), ld(n), matrix(n, n), ld(n), option('N'), vector(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dppsvx, letter('E'), letter('U'), size(n), size(2), packed_upper(n), packed_upper(n), option('N'), vector(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dpbsvx, letter('F'), letter('L'), size(n), size(2), size(2), band_matrix(3, n, 0), ld(3), band_matrix(3, n, 0), ld(3), letter('Y'), vector(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
}};
// clang-format on
