#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"reflectors", {
    ROUTINE(dlarfg, number(n), real(2), vector(n), number(1), real(0)),
    ROUTINE(dlarfp, number(n), real(2), vector(n), number(1), real(0)),
    ROUTINE(dlarf, option('L'), number(n), number(n), vector(n), number(1), real(0.1), matrix(n, n), number(n), scratch(n)),
    ROUTINE(dlarfx, option('R'), number(n), number(n), vector(n), real(0.1), matrix(n, n), number(n), scratch(n)),
    ROUTINE(dlarft, option('F'), option('C'), number(n), number(n), matrix(n, n), number(n), vector(n).filled(0.1), matrix(n, n), number(n)),
    ROUTINE(dlarfb, option('L'), option('T'), option('B'), option('R'), number(n), number(n), number(n / 2), matrix(n, n), number(n), matrix(n, n), number(n), matrix(n, n), number(n), scratch(n * (n / 2)), number(n)),
}};
// clang-format on
