#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"rotations", {
    ROUTINE(dlartg, real(3), real(n), real(0), real(0), real(0)),
    ROUTINE(dlargv, number(n), vector(n), number(1), vector(n), number(1), vector(n), number(1)),
    ROUTINE(dlar2v, number(n), vector(n), vector(n), vector(n), number(1), vector(n), vector(n), number(1)),
    ROUTINE(dlartv, number(n), vector(n), number(1), vector(n), number(1), vector(n), vector(n), number(1)),
    ROUTINE(dlasr, letter('L'), letter('V'), letter('B'), size(n), size(n), vector(std::max(0, n - 1)).filled(0.6), vector(std::max(0, n - 1)).filled(0.8), matrix(n, n), ld(n)),
}};
// clang-format on
