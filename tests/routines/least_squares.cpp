#include "support/lapack_routines.hpp"

using namespace lapack_call;

// Unlike the first matrix of a pair, and far from any triangle.
static Argument second(int m, int n) {
  return matrix(m, n).filled([](long i, long j) { return std::sin(double((1 + i) * (3 + j * j))); });
}

// clang-format off
static const Family family{"least_squares", {
    ROUTINE(dgels, letter('N').refusing('C'), size(2 * n), size(n), size(n), matrix(2 * n, n), ld(2 * n), matrix(2 * n, n), ld(2 * n), work, least(2 * n), info),
    ROUTINE(dgelsy, size(n), size(n), size(n), graded(n), ld(n), matrix(n, n), ld(n), pivots(n).filled(0), real(1e-10), number(0), work, least(3 * n), info),
    ROUTINE(dgelsx, size(n), size(n), size(n), graded(n), ld(n), matrix(n, n), ld(n), pivots(n).filled(0), real(1e-10), number(0), scratch(4 * n), info),
    ROUTINE(dlaic1, number(2), number(n), vector(n), real(2), vector(n), real(3), real(0), real(0), real(0)),
    ROUTINE(dggqrf, size(n), size(n), size(2 * n), matrix(n, n), ld(n), vector(n), second(n, 2 * n), ld(n), vector(n), work, least(2 * n), info),
    ROUTINE(dggrqf, size(n), size(2 * n), size(n), matrix(n, n), ld(n), vector(n), second(2 * n, n), ld(2 * n), vector(n), work, least(2 * n), info),
    ROUTINE(dgglse, size(2 * n), size(n), size(n / 2).refusing(n + 1), second(2 * n, n), ld(2 * n), matrix(n / 2, n), ld(n / 2), vector(2 * n), vector(n / 2), vector(n), work, least(3 * n + n / 2), info),
    ROUTINE(dggglm, size(n), size(n / 2).refusing(n + 1), size(2 * n), matrix(n, n / 2), ld(n), second(n, 2 * n), ld(n), vector(n), vector(n / 2), vector(2 * n), work, least(3 * n + n / 2), info),
}};
// clang-format on
