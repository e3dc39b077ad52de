#include "support/lapack_routines.hpp"

using namespace lapack_call;

// Singular vectors have no fixed signs, and are only well defined for values far apart.
static Argument vectors(long rows, long columns) { return matrix(rows, columns).up_to_sign(); }
static Argument spread(long n) {
  return vector(n).filled([](long i, long) { return 2 + i; });
}
static Argument beside(long n) { return vector(std::max(0L, n - 1)).filled(0.5); }
#define MINIMA real(1), real(1), real(1), real(1), real(1), real(1)

// clang-format off
static const Family family{"svd", {
    ROUTINE(dlas2, real(1), real(2), real(3), real(0), real(0)),
    ROUTINE(dlasv2, real(1), real(2), real(3), real(0), real(0), real(0), real(0), real(0), real(0)),
    ROUTINE(dbdsqr, letter('L'), size(n), size(n), size(n), size(n), spread(n), beside(n).destroyed(), vectors(n, n), ld(n), vectors(n, n), ld(n), vectors(n, n), ld(n), scratch(4 * n), info),
    ROUTINE(dlasdq, letter('U'), size(1), size(n), size(n), size(n), size(n), spread(n), beside(n + 1).destroyed(), vectors(n + 1, n), ld(n + 1).refusing(n - 1), vectors(n, n), ld(n), vectors(n, n), ld(n), scratch(4 * n), info),
    ROUTINE(dlasq1, number(n), spread(n), beside(n), scratch(4 * n), info),
    ROUTINE(dlasq2, size(n), vector(4 * n), info),
    ROUTINE(dlasq3, number(1), number(n), spread(4 * n), number(0), real(0), real(0), real(0), real(1), number(0), number(0), number(0), number(1), number(0), real(0), MINIMA),
    ROUTINE(dlasq4, number(1), number(n), vector(4 * n), number(0), number(n), MINIMA, real(0), number(0), real(0)).orders(3),
    ROUTINE(dlasq5, number(1), number(n), spread(4 * n), number(0), real(0), real(0), MINIMA, number(1), real(0x1p-52)),
    ROUTINE(dlasq6, number(1), number(n), spread(4 * n), number(0), MINIMA),
}};
// clang-format on
