#include "support/lapack_definite.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"band", {
    ROUTINE(dgbtrf, size(n), size(n), size(32), size(65), band_matrix(130, n, 97), ld(130), pivots(n), info).with_progress(),
    ROUTINE(dgbtf2, size(n), size(n), size(2), size(3), band_matrix(8, n, 5), ld(8), pivots(n), info),
    ROUTINE(dgbtrs, letter('T'), size(n), size(10), size(3), size(40), matrix(24, n).filled([](long i, long) { return i == 13 ? 2 : 0.01; }), ld(24), pivots(n), matrix(n, 40), ld(n), info),
    ROUTINE(dgbsv, size(n), size(2), size(3), size(9), band_matrix(8, n, 5), ld(8), pivots(n), matrix(n, 9), ld(n), info),
    ROUTINE(dgbcon, letter('O'), size(n), size(2), size(3), band_matrix(8, n, 5), ld(8), pivots(n), positive(7), real(0), scratch(3 * n), iscratch(n), info),
    ROUTINE(dgbrfs, letter('N'), size(n), size(2), size(3), size(2), band_matrix(6, n, 3), ld(6), band_matrix(8, n, 5), ld(8), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dgbequ, size(n), size(n), size(2), size(3), band_matrix(6, n, 3), ld(6), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dgbequb, size(n), size(n), size(2), size(3), band_matrix(6, n, 3), ld(6), vector(n), vector(n), real(0), real(0), real(0), info),
    ROUTINE(dlaqgb, number(n), number(n), number(2), number(3), matrix(6, n), number(6), vector(n), vector(n), real(0.01), real(0.01), real(1), option('?')),
    ROUTINE(dgbsvx, letter('E'), letter('N'), size(n), size(2), size(3), size(2), band_matrix(6, n, 3), ld(6), band_matrix(8, n, 5), ld(8), pivots(n), option('N'), vector(n), vector(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
}};
// clang-format on
