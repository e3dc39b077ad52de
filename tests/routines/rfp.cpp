#include "support/lapack_definite.hpp"

using namespace lapack_call;

static Argument triangle(int n) { return vector(n * (n + 1) / 2); }
// A lower triangle that is positive definite; the rectangle is not transposed.
static Argument definite(int n) {
  return matrix(n | 1, (n + 1) / 2).filled([=](long i, long j) {
    return i - j == -(n % 2) || i - j == 1 - n % 2 ? 2.0 : 1.0 / double(n + i + j);
  });
}

// clang-format off
static const Family family{"rfp", {
    ROUTINE(dtrttp, letter('U'), size(n), matrix(n, n), ld(n), triangle(n), info),
    ROUTINE(dtpttr, letter('L'), size(n), triangle(n), matrix(n, n), ld(n), info),
    ROUTINE(dtrttf, letter('N'), letter('U'), size(n), matrix(n, n), ld(n), triangle(n), info),
    ROUTINE(dtfttr, letter('T'), letter('L'), size(n), triangle(n), matrix(n, n), ld(n), info),
    ROUTINE(dtpttf, letter('T'), letter('U'), size(n), triangle(n), triangle(n), info),
    ROUTINE(dtfttp, letter('N'), letter('L'), size(n), triangle(n), triangle(n), info),
    ROUTINE(dpftrf, letter('N'), letter('L'), size(n), definite(n), info),
    ROUTINE(dpftrs, letter('N'), letter('L'), size(n), size(9), definite(n), matrix(n, 9), ld(n), info),
    ROUTINE(dpftri, letter('N'), letter('L'), size(n), definite(n), info),
    ROUTINE(dtftri, letter('N'), letter('L'), letter('N'), size(n), definite(n), info),
    ROUTINE(dtfsm, letter('N'), letter('L'), letter('L'), letter('T').refusing('C'), letter('N'), size(n), size(9), real(2), definite(n), matrix(n, 9), ld(n)),
    ROUTINE(dsfrk, letter('T').refusing('C'), letter('U'), letter('T'), size(n), size(3), real(2), matrix(3, n), ld(3), real(-1), triangle(n)),
    ROUTINE(dlansf, option('1'), option('T'), option('U'), number(n), triangle(n), scratch(n), result),
}};
// clang-format on
