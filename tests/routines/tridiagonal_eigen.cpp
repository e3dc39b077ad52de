#include "support/lapack_routines.hpp"

using namespace lapack_call;

static const Argument three_poles = vector(3).filled([](long i, long) { return 2 * i - 3; });

// clang-format off
static const Family family{"tridiagonal_eigen", {
    ROUTINE(dlaed6, number(2), number(1), real(1), three_poles, vector(3).filled(1), real(2. / 3), real(0), info),
}};
// clang-format on
