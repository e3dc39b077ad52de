#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"triangular", {
    ROUTINE(dtrtrs, letter('U'), letter('N'), letter('N'), size(n), size(n), matrix(n, n), ld(n), matrix(n, n), ld(n), info),
    ROUTINE(dtptrs, letter('U'), letter('T'), letter('N'), size(n), size(n), vector(n * (n + 1) / 2), matrix(n, n), ld(n), info),
    ROUTINE(dtbtrs, letter('L'), letter('N'), letter('U'), size(n), size(16), size(n), matrix(17, n), ld(17), matrix(n, n), ld(n), info),
    ROUTINE(dtrtri, letter('U'), letter('N'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dtrti2, letter('L'), letter('N'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dtptri, letter('U'), letter('N'), size(n), vector(n * (n + 1) / 2), info),
    ROUTINE(dlatrs, letter('U'), letter('N'), letter('N'), letter('N'), size(n), matrix(n, n), ld(n), vector(n), real(0), vector(n), info),
    ROUTINE(dlatps, letter('L'), letter('T'), letter('U'), letter('Y'), size(n), vector(n * (n + 1) / 2), vector(n), real(0), vector(n), info),
    ROUTINE(dlatbs, letter('U'), letter('T'), letter('N'), letter('N'), size(n), size(2), matrix(3, n), ld(3), vector(n), real(0), vector(n), info),
    ROUTINE(dlauum, letter('U'), size(n), matrix(n, n), ld(n), info),
    ROUTINE(dlauu2, letter('L'), size(n), matrix(n, n), ld(n), info),
}};
// clang-format on
