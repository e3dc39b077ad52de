/*
 * Lists test calls for LAPACK's tridiagonal linear solvers, positive definite (dpt...) and general
 * (dgt...): factoring, solving, condition estimates, refinement and the drivers that combine them.
 * The same two helpers supply both the matrix and, where a routine expects one, its factorization.
 */
#include "support/lapack_routines.hpp"

using namespace lapack_call;

// With 1 beside it, 4 makes the matrix strictly diagonally dominant, hence positive definite. The
// pivots run 4, 3.75, 3.733, ... and stay above 3.73, so dpttrf succeeds and dgttrf has no reason
// to swap rows.
static Argument diagonal(int n) { return vector(n).filled(4); }
// Takes the length itself, not the order: callers pass n - 1, or n - 2 for the second
// superdiagonal that row swaps fill. The clamp turns the negative lengths of orders 0 and 1 into
// empty vectors.
static Argument beside(int n) { return vector(std::max(n, 0)).filled(1); }

// clang-format off
static const Family family{"tridiagonal", {
    ROUTINE(dpttrf, size(n), diagonal(n), beside(n - 1), info),
    ROUTINE(dpttrs, size(n), size(9), diagonal(n), beside(n - 1).filled(0.5), matrix(n, 9), ld(n), info),
    ROUTINE(dptts2, number(n), number(9), diagonal(n), beside(n - 1).filled(0.5), matrix(n, 9), number(n)),
    ROUTINE(dptsv, size(n), size(9), diagonal(n), beside(n - 1), matrix(n, 9), ld(n), info),
    ROUTINE(dptcon, size(n), diagonal(n), beside(n - 1), positive(7), real(0), scratch(n), info),
    ROUTINE(dptrfs, size(n), size(2), diagonal(n), beside(n - 1), diagonal(n), beside(n - 1), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(2 * n), info),
    ROUTINE(dptsvx, letter('N'), size(n), size(2), diagonal(n), beside(n - 1), diagonal(n), beside(n - 1), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(2 * n), info),
    ROUTINE(dgttrf, size(n), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), info),
    ROUTINE(dgttrs, letter('T'), size(n), size(9), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), matrix(n, 9), ld(n), info),
    ROUTINE(dgtts2, number(0), number(n), number(9), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), matrix(n, 9), number(n)),
    ROUTINE(dgtsv, size(n), size(9), beside(n - 1).destroyed(), diagonal(n), beside(n - 1), matrix(n, 9), ld(n), info),
    ROUTINE(dgtcon, letter('I'), size(n), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), positive(7), real(0), scratch(2 * n), iscratch(n), info),
    ROUTINE(dgtrfs, letter('N'), size(n), size(2), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
    ROUTINE(dgtsvx, letter('N'), letter('T'), size(n), size(2), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 1), diagonal(n), beside(n - 1), beside(n - 2), pivots(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), real(0), vector(2), vector(2), scratch(3 * n), iscratch(n), info),
}};
// clang-format on
