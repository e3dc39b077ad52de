#include "support/lapack_definite.hpp"

using namespace lapack_call;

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
}};
// clang-format on
