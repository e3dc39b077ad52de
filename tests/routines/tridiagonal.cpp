#include "support/lapack_routines.hpp"

using namespace lapack_call;

static Argument diagonal(int n) { return vector(n).filled(4); }
static Argument beside(int n) { return vector(std::max(n, 0)).filled(1); }

// clang-format off
static const Family family{"tridiagonal", {
    ROUTINE(dpttrf, size(n), diagonal(n), beside(n - 1), info),
}};
// clang-format on
