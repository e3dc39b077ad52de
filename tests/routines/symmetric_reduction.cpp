/*
 * Lists test calls for the steps that come before a symmetric eigenvalue solver: reduction to
 * tridiagonal form, and of a generalized problem to a standard one. Results are neither marked
 * destroyed nor up to sign here.
 */
#include "support/lapack_routines.hpp"

using namespace lapack_call;

namespace {

// Without the nearly equal eigenvalues that would make the tridiagonal form sensitive.
double entry(long i, long j) { return std::sin(double((i + 1) * (j + 1)) * double(i + j + 1)); }
Argument full(int n) { return matrix(n, n).filled(entry); }
Argument packed(int n) {
  // Here k is a place in the packed array, not a row. Any such array is a symmetric matrix, so one
  // filling serves both triangle letters.
  return vector(n * (n + 1) / 2).filled([](long k, long) { return entry(k, k); });
}
Argument beside(int n) { return vector(std::max(0, n - 1)); }
// Valid types are 1 to 3. This refuses the value above them, and the dspgst row the one below.
const Argument type = number(1).refusing(4);

// clang-format off
const Family family{"symmetric_reduction", {
    ROUTINE(dsytrd, letter('U'), size(n), full(n), ld(n), vector(n), beside(n), beside(n), work, length(1), info),
    ROUTINE(dsytd2, option('L'), number(n), full(n), number(n), vector(n), beside(n), beside(n), info),
    ROUTINE(dlatrd, option('L'), number(n), number(n / 2), full(n), number(n), beside(n), beside(n), matrix(n, n / 2), number(n)),
    ROUTINE(dsptrd, letter('L'), size(n), packed(n), vector(n), beside(n), beside(n), info),
    ROUTINE(dsygst, type, letter('L'), size(n), full(n), ld(n), matrix(n, n), ld(n), info),
    ROUTINE(dsygs2, type, letter('U'), size(n), full(n), ld(n), matrix(n, n), ld(n), info),
    ROUTINE(dspgst, number(2).refusing(0), letter('U'), size(n), packed(n), packed(n), info),
}};
// clang-format on

}  // namespace
