#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"norms", {
    ROUTINE(dlassq, number(n), vector(n), number(1), real(0), real(1)),
    ROUTINE(dlantp, option('I'), option('L'), option('U'), number(n), vector(n * (n + 1) / 2), scratch(n), result),
    ROUTINE(dlantb, option('I'), option('U'), option('N'), number(n), number(2), matrix(3, n), number(3), scratch(n), result),
    ROUTINE(dlanhs, option('I'), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlangb, option('I'), number(n), number(1), number(2), matrix(4, n), number(4), scratch(n), result),
    ROUTINE(dlansb, option('1'), option('L'), number(n), number(2), matrix(3, n), number(3), scratch(n), result),
    ROUTINE(dlangt, option('F'), number(n), vector(n - 1), vector(n), vector(n - 1), result),
    ROUTINE(dlange, option('F'), number(n), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlansy, option('F'), option('U'), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlantr, option('I'), option('U'), option('N'), number(n), number(n), matrix(n, n), number(n), scratch(n), result),
    ROUTINE(dlansp, option('I'), option('U'), number(n), vector(n * (n + 1) / 2), scratch(n), result),
    ROUTINE(dlanst, option('I'), number(n), vector(n), vector(n - 1), result),
}};
// clang-format on
