#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"auxiliary", {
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
    // Order and chance
    ROUTINE(dlasrt, letter('I'), size(n), vector(n), info),
    ROUTINE(dlamrg, number(n), number(n), vector(2 * n), number(-1), number(-1), pivots(2 * n)),
    ROUTINE(dlapmt, number(1), number(n), number(n), matrix(n, n), number(n), pivots(n)),
    ROUTINE(dlaruv, pivots(4).filled(1), number(n), vector(n)),
    ROUTINE(dlarnv, number(3), pivots(4).filled(1), number(n), vector(n)),
}};
// clang-format on
