/*
 * Lists test calls for the symmetric tridiagonal eigenvalue solvers, from the 2 by 2 kernels
 * through whole solvers to the inner steps of divide and conquer. Those inner steps expect what an
 * earlier step would have left, so the helpers build consistent states: sorted poles, a cut in the
 * middle, a weight vector of norm one and stored leaf vectors.
 */
#include "support/lapack_routines.hpp"

using namespace lapack_call;

namespace {

// The poles are -3, -1 and 1. With weights and constant term 1, the function dlaed6 solves is 1 -
// 1/3 - 1 + 1 = 2/3 at 0, the starting value its row passes; change one and the other must follow.
const Argument three_poles = vector(3).filled([](long i, long) { return 2 * i - 3; });
Argument poles(int n) {
  return vector(n).filled([](long i, long) { return i + 1; });
}
// Norm one, as the secular equation solvers assume: n = 4 gives four times 0.5. The max avoids
// dividing by zero at n = 0.
Argument weights(int n) { return vector(n).filled(1 / std::sqrt(std::max(1, n))); }
// Small enough beside the diagonal 1, 2, ..., n to keep the matrix positive definite, which dpteqr
// requires.
Argument beside(int n) { return vector(std::max(0, n - 1)).filled(0.3).destroyed(); }
Argument vectors(int n) { return matrix(n, n).up_to_sign(); }
Argument sorted_halves(int n) {
  // Sorting permutations of the two halves, counted from 1 in each: n = 5 gives 1 2, 1 2 3. The
  // split must agree with cut.
  return pivots(n).filled([=](long i, long) { return i < n / 2 ? i + 1 : i + 1 - n / 2; });
}
Argument cut(int n) { return number(n / 2).refusing(n + 1); }
Argument job(int value) { return number(value).refusing(3); }
// A tree of two leaves of order n / 2 whose vectors are the unit vectors.
Argument leaves(int n, int room) {
  // Marks the diagonals of column-major blocks of order n / 2: for n = 4, places 0 and 3 of each
  // four are 1. Needs an even n, and not 0 if there is room to fill, since n / 2 is a divisor.
  return vector(room).filled([=](long i, long) { return i % (n / 2 * (n / 2)) % (n / 2 + 1) == 0; });
}
Argument leaf_starts(int n) {
  // Starts counted from 1: for n = 4 they are 1, 5, 9, 13. dlaeda takes a leaf's order from the
  // root of the difference, here 2.
  return pivots(4).filled([=](long i, long) { return 1 + i * (n / 2) * (n / 2); });
}
// Rounds up, so that two equal leaves make up the whole: 5 becomes 6.
int even(int n) { return n + n % 2; }
// Used as pointers, equal neighbours enclose an empty range, so no stored permutations or
// rotations apply.
const Argument ones = pivots(4).filled(1);

// clang-format off
const Family family{"tridiagonal_eigen", {
    ROUTINE(dlae2, real(1), real(2), real(3), real(0), real(0)),
    ROUTINE(dlaev2, real(1), real(2), real(3), real(0), real(0), real(0), real(0)),
    ROUTINE(dsteqr, letter('I'), size(n), poles(n), beside(n), vectors(n), ld(n), scratch(std::max(1, 2 * n - 2)), info),
    ROUTINE(dsterf, size(n), poles(n), beside(n), info),
    ROUTINE(dpteqr, letter('I'), size(n), poles(n), beside(n), vectors(n), ld(n), scratch(4 * n), info),
    ROUTINE(dstedc, letter('I'), size(n), poles(n), beside(n), vectors(n), ld(n), work, length(n > 25 ? 1 + 4 * n + n * n : std::max(1, 2 * n - 2)), iwork, length(n > 25 ? 3 + 5 * n : 1), info),
    ROUTINE(dlaed0, job(2), number(n), size(n), poles(n), beside(n), vectors(n), ld(n), scratch(1), ld(n), scratch(4 * n + n * n), iscratch(3 + 5 * n), info),
    ROUTINE(dlaed1, size(n), poles(n), identity(n), ld(n), sorted_halves(n), real(0.3), cut(n), scratch(4 * n + n * n), iscratch(4 * n), info),
    ROUTINE(dlaed2, number(0), size(n), cut(n).out_of_turn(), poles(n), identity(n), ld(n), sorted_halves(n), real(0.3), weights(n), vector(n), vector(n), scratch(n * n), pivots(n), pivots(n), pivots(n), pivots(n), info),
    ROUTINE(dlaed3, size(n), size(n), number(n / 2), vector(n), matrix(n, n), ld(n), real(0.3), poles(n), vector(n * n), pivots(n), pivots(4).filled([=](long t, long) { return t == 0 ? n / 2 : t == 2 ? n - n / 2 : 0; }), weights(n), scratch((n / 2 + 1) * n), info),
    ROUTINE(dlaed4, number(n), number((n + 1) / 2), poles(n), weights(n), vector(n), real(0.3), real(0), info),
    ROUTINE(dlaed5, number(1), poles(2), weights(2), vector(2), real(0.3), real(0)),
    ROUTINE(dlaed6, number(2), number(1), real(1), three_poles, vector(3).filled(1), real(2. / 3), real(0), info),
    ROUTINE(dlaed7, job(1), size(even(n)), size(even(n)), number(1), number(1), number(0), poles(even(n)), identity(even(n)), ld(even(n)), sorted_halves(even(n)), real(0.3), cut(even(n)), leaves(even(n), even(n) * even(n)), leaf_starts(even(n)), ones, pivots(even(n)), ones, pivots(2 * even(n)), vector(2 * even(n)), scratch(even(n) * (3 + 2 * even(n))), iscratch(4 * even(n)), info),
    ROUTINE(dlaed8, job(1), number(0), size(n), size(n), poles(n), identity(n), ld(n), sorted_halves(n).destroyed(), real(0.3), cut(n), weights(n), vector(n), matrix(n, n), ld(n), vector(n), pivots(n), number(0), pivots(2 * n), vector(2 * n), pivots(n), pivots(n), info).orders(2),
    ROUTINE(dlaed9, size(n), size(1), number(n).refusing(n + 1), size(n), vector(n), matrix(n, n), ld(n), real(0.3), poles(n), weights(n), matrix(n, n), ld(n), info),
    ROUTINE(dlaeda, size(even(n)), number(1), number(1), number(0), ones, ones, ones, ones, vector(2), leaves(even(n), even(n) * even(n) / 2), leaf_starts(even(n)), vector(even(n)), scratch(even(n)), info),
}};
// clang-format on

}  // namespace
