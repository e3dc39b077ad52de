#include <bit>

#include "support/lapack_routines.hpp"

using namespace lapack_call;

// Singular vectors have no fixed signs, and are only well defined for values far apart.
static Argument vectors(long rows, long columns) { return matrix(rows, columns).up_to_sign(); }
static Argument spread(long n) {
  return vector(n).filled([](long i, long) { return 2 + i; });
}
static Argument unit(long n) { return identity(n).up_to_sign(); }
static Argument beside(long n) { return vector(std::max(0L, n - 1)).filled(0.5); }
// With singular values that lie well apart.
static Argument general(long rows, long columns) {
  return matrix(rows, columns).filled([](long i, long j) {
    return std::sin(double(i * i + 3 * j * j + i * j)) + (i == j ? 2 + i : 0);
  });
}
static Argument lengths_of_general(long n) {
  return vector(n).filled([=](long j, long) {
    double sum = 0;
    for (long i = 0; i < n; ++i) sum += std::pow(general(n, n).entry(i, j), 2);
    return std::sqrt(sum);
  });
}
static Argument fixed_length(int least) { return number(least).refusing(least - 1); }  // it takes no query
// For a merge of two halves of n rows each.
static Argument half(int n) { return number(n).refusing(0); }
static Argument sorted_halves(int n) {
  return pivots(2 * n + 1).filled([=](long i, long) { return i < n ? i + 1 : i - n; });
}
static Argument poles(long n) {
  return vector(n).filled([](long i, long) { return i; });
}
// The merges above leaves of so many rows, one on the other.
static long levels(long n, long leaf) { return n > leaf ? std::bit_width(std::size_t(n / (leaf + 1))) : 0; }
// clang-format off
#define BOTH (2 * n + 1)
// A compact form with leaves of 3 rows; dlalsa gets one whose merges deflated all but one value.
#define LEVELS levels(n, 3)
#define FORM(k, givptr) vectors(n, 3), ld(n), vectors(n, 4), k, matrix(n, LEVELS), matrix(n, 2 * LEVELS), vectors(n, LEVELS), matrix(n, 2 * LEVELS), givptr, pivots(2 * LEVELS * n), ld(n), pivots(LEVELS * n).filled(1), vectors(n, 2 * LEVELS), vectors(n, 1), vectors(n, 1)
#define MINIMA real(1), real(1), real(1), real(1), real(1), real(1)

static const Family family{"svd", {
    ROUTINE(dlas2, real(1), real(2), real(3), real(0), real(0)),
    ROUTINE(dlasv2, real(1), real(2), real(3), real(0), real(0), real(0), real(0), real(0), real(0)),
    ROUTINE(dbdsqr, letter('L'), size(n), size(n), size(n), size(n), spread(n), beside(n).destroyed(), vectors(n, n), ld(n), vectors(n, n), ld(n), vectors(n, n), ld(n), scratch(4 * n), info),
    ROUTINE(dlasdq, letter('U'), size(1), size(n), size(n), size(n), size(n), spread(n), beside(n + 1).destroyed(), vectors(n + 1, n), ld(n + 1).refusing(n - 1), vectors(n, n), ld(n), vectors(n, n), ld(n), scratch(4 * n), info),
    ROUTINE(dlasq1, size(n).out_of_turn(2), spread(n), beside(n), scratch(4 * n), info),
    ROUTINE(dlasq2, size(n), vector(4 * n), info),
    ROUTINE(dlasq3, number(1), number(n), spread(4 * n), number(0), real(0), real(0), real(0), real(1), number(0), number(0), number(0), number(1), number(0), real(0), MINIMA),
    ROUTINE(dlasq4, number(1), number(n), vector(4 * n), number(0), number(n), MINIMA, real(0), number(0), real(0)).orders(3),
    ROUTINE(dlasq5, number(1), number(n), spread(4 * n), number(0), real(0), real(0), MINIMA, number(1), real(0x1p-52)),
    ROUTINE(dlasq6, number(1), number(n), spread(4 * n), number(0), MINIMA),

    ROUTINE(dbdsdc, letter('L'), letter('I'), size(n), spread(n), beside(n).destroyed(), vectors(n, n), ld(n), vectors(n, n), ld(n), vector(1), pivots(1), scratch(3 * n * n + 4 * n), iscratch(8 * n), info),
    ROUTINE(dlasdt, number(n), number(0), number(0), pivots(n), pivots(n), pivots(n), number(3)),
    ROUTINE(dlasd0, size(n).out_of_turn(), size(0).out_of_turn(), spread(n), beside(n).destroyed(), unit(n), ld(n), unit(n), ld(n), number(3).refusing(2), iscratch(8 * n), scratch(3 * n * n + 2 * n), info),
    ROUTINE(dlasda, size(1), number(3).refusing(2), size(n), size(0), spread(n), beside(n).destroyed(), FORM(pivots(n), pivots(n)), scratch(6 * n), iscratch(7 * n), info),
    ROUTINE(dlasd1, half(n), half(n), size(0), spread(BOTH), real(1), real(2), matrix(BOTH, BOTH), number(BOTH), matrix(BOTH, BOTH), number(BOTH), sorted_halves(n), iscratch(4 * BOTH), scratch(3 * BOTH * BOTH + 2 * BOTH), info).orders(1, 60),
    ROUTINE(dlasd2, half(n).out_of_turn(), half(n).out_of_turn(), size(0).out_of_turn(), number(0), spread(BOTH), vector(BOTH), real(1), real(2), matrix(BOTH, BOTH), ld(BOTH), matrix(BOTH, BOTH), ld(BOTH), vector(BOTH), matrix(BOTH, BOTH), ld(BOTH), matrix(BOTH, BOTH), ld(BOTH), pivots(BOTH), pivots(BOTH), pivots(BOTH), sorted_halves(n), pivots(BOTH), info).orders(1, 60),
    ROUTINE(dlasd3, number(n), number(n), number(0).refusing(-1).out_of_turn(), half(BOTH), vector(BOTH), matrix(BOTH, BOTH), ld(BOTH), poles(BOTH), matrix(BOTH, BOTH), ld(BOTH), matrix(BOTH, BOTH), ld(BOTH), matrix(BOTH, BOTH), ld(BOTH), matrix(BOTH, BOTH), ld(BOTH), pivots(BOTH), pivots(3).filled([=](long i, long) { return i < 2 ? n : 0; }), vector(BOTH), info).orders(1, 60),
    ROUTINE(dlasd4, number(n), number((n + 1) / 2), poles(n), vector(n), vector(n), real(1), real(0), vector(n), info),
    ROUTINE(dlasd5, number(1), poles(2), vector(2), vector(2), real(1), real(0), vector(2)),
    ROUTINE(dlasd6, size(1), half(n), half(n), size(0), spread(BOTH), vector(BOTH), vector(BOTH), real(1), real(2), sorted_halves(n), pivots(BOTH), number(0), pivots(2 * BOTH), ld(BOTH), matrix(BOTH, 2), ld(BOTH), matrix(BOTH, 2), vector(BOTH), matrix(BOTH, 2), vector(BOTH), number(0), real(0), real(0), scratch(4 * BOTH), iscratch(3 * BOTH), info).orders(1),
    ROUTINE(dlasd7, size(1), half(n), half(n), size(0), number(0), spread(BOTH), vector(BOTH), scratch(BOTH), vector(BOTH), scratch(BOTH), vector(BOTH), scratch(BOTH), real(1), real(2), vector(BOTH), iscratch(BOTH), iscratch(BOTH), sorted_halves(n).destroyed(), pivots(BOTH), number(0), pivots(2 * BOTH), ld(BOTH), matrix(BOTH, 2), ld(BOTH), real(0), real(0), info).orders(1),
    ROUTINE(dlasd8, size(0), half(n), vector(n), vector(n), vector(n), vector(n), vector(n), vector(n), ld(n), poles(n), scratch(3 * n), info).orders(1),
    ROUTINE(dlalsd, option('L'), number(3).refusing(2).out_of_turn(), size(n), half(2), spread(n), beside(n).destroyed(), matrix(n, 2), ld(n), real(-1), number(0), scratch(n * (17 + 8 * LEVELS) + 16), iscratch(n * (11 + 3 * LEVELS)), info),
    ROUTINE(dlalsa, size(0), number(3).refusing(2), size(n), half(2), matrix(n, 2), ld(n), matrix(n, 2), ld(n), FORM(pivots(n).filled(1), pivots(n).filled(0)), scratch(n), iscratch(3 * n), info).orders(3),
    ROUTINE(dlals0, size(1).out_of_turn(), half(n).out_of_turn(), half(n).out_of_turn(), size(0).out_of_turn(), half(2), matrix(BOTH, 2), ld(BOTH), matrix(BOTH, 2), ld(BOTH), pivots(BOTH), size(1), pivots(2 * BOTH).filled([](long i, long) { return i == 0 ? 1 : 2; }), ld(BOTH), matrix(BOTH, 2), ld(BOTH), matrix(BOTH, 2), vector(BOTH), matrix(BOTH, 2), vector(BOTH), half(2), real(1), real(0), scratch(2), info).orders(1),

    ROUTINE(dgebrd, size(n), size(n), general(n, n), ld(n), vector(n), beside(n), vector(n), vector(n), work, least(n), info),
    ROUTINE(dgebd2, size(n), size(n), general(n, n), ld(n), vector(n), beside(n), vector(n), vector(n), scratch(n), info),
    ROUTINE(dlabrd, number(n), number(n + 1), number(std::min(n, 9)), general(n, n + 1), number(n), vector(9), vector(9), vector(9), vector(9), matrix(n, 9), number(n), matrix(n + 1, 9), number(n + 1)),
    ROUTINE(dgbbrd, letter('B'), size(n), size(n), size(2), size(2), size(3), matrix(6, n), ld(6), vector(n), beside(n), matrix(n, n), ld(n), matrix(n, n), ld(n), matrix(n, 2), ld(n), scratch(2 * n), info),

    ROUTINE(dgesvd, letter('S'), letter('A'), size(2 * n), size(n), general(2 * n, n).destroyed(), ld(2 * n), vector(n), vectors(2 * n, n), ld(2 * n), vectors(n, n), ld(n), work, least(5 * n).out_of_turn(), info),
    ROUTINE(dgesdd, letter('S'), size(n), size(2 * n), general(n, 2 * n).destroyed(), ld(n), vector(n), vectors(n, n), ld(n), vectors(n, 2 * n), ld(n), work, least(4 * n * n + 7 * n), iscratch(8 * n), info),
    ROUTINE(dgelss, size(n), size(2 * n), size(2), general(n, 2 * n).destroyed(), ld(n), matrix(2 * n, 2), ld(2 * n), vector(n), real(-1), number(0), work, least(5 * n), info),
    ROUTINE(dgelsd, size(n), size(n), size(2), general(n, n).destroyed(), ld(n), matrix(n, 2), ld(n), vector(n), real(-1), number(0), work, length(n * (64 + 8 * levels(n, 25)) + 676), iscratch(std::max(1L, n * (11 + 3 * levels(n, 25)))), info),
    ROUTINE(dgsvj0, letter('A'), size(n), size(n), general(n, n), ld(n), vector(n).filled(1), lengths_of_general(n), size(n), matrix(n, n), ld(n), real(0x1p-53), real(0x1p-1022), positive(1e-14), size(30), scratch(n), fixed_length(n), info).orders(0, 40),
    ROUTINE(dgsvj1, letter('V'), size(n), size(n), size(n / 2), general(n, n), ld(n), vector(n).filled(1), lengths_of_general(n), size(0), matrix(n, n), ld(n), real(0x1p-53), real(0x1p-1022), positive(1e-14), size(1), scratch(n), fixed_length(n), info).orders(0, 40),
    ROUTINE(dgesvj, letter('U'), letter('U'), letter('V'), size(n), size(n), general(n, n), ld(n), vector(n), size(0), matrix(n, n), ld(n), scratch(std::max(6, 2 * n)), fixed_length(std::max(6, 2 * n)), info).orders(0, 70),
    ROUTINE(dgejsv, letter('G'), letter('U'), letter('V'), letter('R'), letter('T'), letter('P'), size(n), size(n), general(n, n).destroyed(), ld(n), vector(n), vectors(n, n), ld(n), vectors(n, n), ld(n).out_of_turn(14), scratch(2 * n * n + 6 * n), fixed_length(2 * n * n + 6 * n), iscratch(4 * n), info).orders(0, 70),
}};
// clang-format on
