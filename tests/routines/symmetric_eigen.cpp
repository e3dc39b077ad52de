/*
 * Lists test calls for LAPACK's symmetric eigenvalue drivers, standard and generalized, on full,
 * packed, band and tridiagonal matrices. A row names a routine and gives its arguments in LAPACK's
 * order for a matrix of order n; functions build single arguments, macros build runs of them. The
 * storage must fit the triangle letter in the row: packed lays out an upper triangle, band a lower
 * one. All rows ask for eigenvectors, whose sign is arbitrary, hence the up_to_sign marks.
 */
#include "support/lapack_routines.hpp"

using namespace lapack_call;

namespace {

// Eigenvalues that lie well apart, so that each route finds the same vectors.
double entry(long i, long j) { return i == j ? i + 1 : 0.3 / double(1 + std::abs(i - j)); }
Argument full(int n) { return matrix(n, n).filled(entry).destroyed(); }
// With V the routine overwrites the matrix with its eigenvectors, so this argument is a result,
// where full is left as debris.
Argument becomes_vectors(int n) { return matrix(n, n).filled(entry).up_to_sign(); }
Argument packed(int n, double (*of)(long, long) = entry) {
  return vector(n * (n + 1) / 2)
      .filled([=](long k, long) {
        // Turns position k into row k and column j of an upper triangle stored by columns, taking
        // off column lengths 1, 2, ... in turn: 4 becomes 3, then 1 with j = 2, which is entry (1,
        // 2).
        long j = 0;
        while (k > j) k -= ++j;
        return of(k, j);
      })
      .destroyed();
}
Argument band(int kd, int n, double (*of)(long, long) = entry) {
  // Lower band storage: row 0 is the diagonal and row i lies i places below it, so row 1 of column
  // 2 is entry (3, 2).
  return matrix(kd + 1, n).filled([=](long i, long j) { return of(i + j, j); }).destroyed();
}
// The second matrix must be positive definite or its Cholesky factorization fails. The diagonal
// outweighs the rest of its row: at order 70 that adds up to 0.0069 against 1.
double definite(long i, long j) { return i == j ? 1 : 1e-4; }
Argument diagonal(int n) {
  return matrix(1, n).filled([](long, long j) { return j + 1; });
}
// Couplings of 0.1 move the eigenvalues by at most 0.2 from 1, 2, ..., n, so they stay well apart.
Argument beside(int n) { return vector(std::max(0, n - 1)).filled(0.1).destroyed(); }
Argument vectors(int n) { return matrix(n, n).up_to_sign(); }
// Workspace for divide and conquer, squares * n² + lines * n + 1: for n = 10 with 2 and 6 it is 26
// * 10 + 1 = 261.
Argument halves(int n, int squares, int lines) { return length(n <= 1 ? 1 : (squares * n + lines) * n + 1); }
Argument integers_of_halves(int n) { return length(n <= 1 ? 1 : 5 * n + 3); }
const Argument type = number(1).refusing(4), V = letter('V'), U = letter('U'), L = letter('L');

#define ORDER(n) size(n), full(n), ld(n)
#define SECOND(n) matrix(n, n).filled(definite), ld(n)
// The second band may not be wider than the first, so 2 is valid beside 3 and 4 is not. Leading
// dimensions are one more than the widths.
#define BANDS(n) size(n), size(3), number(2).refusing(4), band(3, n), ld(4), band(2, n, definite), ld(3)
#define RESULTS(n) vector(n), vectors(n), ld(n)
// Eigenvalues first to n by index, so the bounds 0 and 1 by value go unread. The clamp keeps the
// lower index valid for small orders: n = 1 with first = 2 gives 1 to 1, and n = 0 gives 1 to 0,
// LAPACK's empty range.
#define SELECTED(n, first)                                                                 \
  real(0), real(1), number(std::max(1, std::min(n, first))).refusing(0).not_for_queries(), \
      number(n).refusing(n + 1).not_for_queries(), real(0), number(0), RESULTS(n)
#define HALVES(n, squares, lines) work, halves(n, squares, lines), iwork, integers_of_halves(n), info
#define FAILURES(n) iscratch(5 * n), pivots(n), info

// clang-format off
const Family family{"symmetric_eigen", {
    ROUTINE(dsyev, V, U, size(n), becomes_vectors(n), ld(n), vector(n), work, least(3 * n - 1), info).reported_as("DSYEV"),
    ROUTINE(dsyevd, V, L, size(n), becomes_vectors(n), ld(n), vector(n), HALVES(n, 2, 6)),
    ROUTINE(dsyevx, V, letter('I'), U, ORDER(n), SELECTED(n, 2), work, length(n <= 1 ? 1 : 8 * n), FAILURES(n)),
    ROUTINE(dsyevr, V, letter('I'), L, ORDER(n), SELECTED(n, 1), pivots(2 * n).destroyed(), work, least(26 * n), iwork, least(10 * n), info),
    ROUTINE(dspev, V, U, size(n), packed(n), RESULTS(n), scratch(3 * n), info),
    ROUTINE(dspevd, V, U, size(n), packed(n), RESULTS(n), HALVES(n, 1, 6)),
    ROUTINE(dspevx, V, letter('I'), U, size(n), packed(n), SELECTED(n, 1), scratch(8 * n), FAILURES(n)),
    ROUTINE(dsbev, V, L, size(n), size(12), band(12, n), ld(13), RESULTS(n), scratch(std::max(1, 3 * n - 2)), info).orders(0, 70),
    ROUTINE(dsbevd, V, L, size(n), size(3), band(3, n), ld(4), RESULTS(n), HALVES(n, 2, 5)).orders(0, 70),
    ROUTINE(dsbevx, V, letter('I'), L, size(n), size(3), band(3, n), ld(4), matrix(n, n), ld(n), SELECTED(n, 2), scratch(7 * n), FAILURES(n)).orders(0, 70),
    ROUTINE(dstev, V, size(n), diagonal(n), beside(n), vectors(n), ld(n), scratch(std::max(1, 2 * n - 2)), info),
    ROUTINE(dstevd, V, size(n), diagonal(n), beside(n), vectors(n), ld(n), HALVES(n, 1, 4)),
    ROUTINE(dstevx, V, letter('I'), size(n), diagonal(n), beside(n), SELECTED(n, 2), scratch(5 * n), FAILURES(n)),
    ROUTINE(dstevr, V, letter('I'), size(n), diagonal(n), beside(n), SELECTED(n, 1), pivots(2 * n), work, least(20 * n), iwork, least(10 * n), info),
    ROUTINE(dsygv, type, V, U, size(n), becomes_vectors(n), ld(n), SECOND(n), vector(n), work, least(3 * n - 1), info).orders(0, 70),
    ROUTINE(dsygvd, type, V, L, size(n), becomes_vectors(n), ld(n), SECOND(n), vector(n), HALVES(n, 2, 6)).orders(0, 70),
    ROUTINE(dsygvx, type, V, letter('I'), L, ORDER(n), SECOND(n), SELECTED(n, 2), work, least(8 * n), FAILURES(n)).orders(0, 70),
    ROUTINE(dspgv, type, V, U, size(n), packed(n), packed(n, definite), RESULTS(n), scratch(3 * n), info).orders(0, 70),
    ROUTINE(dspgvd, type, V, U, size(n), packed(n), packed(n, definite), RESULTS(n), HALVES(n, 2, 6)).orders(0, 70),
    ROUTINE(dspgvx, type, V, letter('I'), U, size(n), packed(n), packed(n, definite), SELECTED(n, 2), scratch(8 * n), FAILURES(n)).orders(0, 70),
    ROUTINE(dsbgv, V, L, BANDS(n), RESULTS(n), scratch(3 * n), info).orders(0, 70),
    ROUTINE(dsbgvd, V, L, BANDS(n), RESULTS(n), HALVES(n, 2, 5)).orders(0, 70),
    ROUTINE(dsbgvx, V, letter('I'), L, BANDS(n), matrix(n, n), ld(n), SELECTED(n, 2), scratch(7 * n), FAILURES(n)).orders(0, 70),
}};
// clang-format on

}  // namespace
