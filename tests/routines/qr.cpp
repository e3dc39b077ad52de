#include "support/lapack_routines.hpp"

using namespace lapack_call;

// With these factors any vectors make reflectors that let nothing grow.
static Argument factors(int n) { return vector(std::max(0, n)).filled(0.5); }

#define FACTORED size(n), size(n), matrix(n, n), ld(n), vector(n)
#define PRODUCT(side, trans)                                                                                 \
  letter(side), letter(trans).refusing('C'), size(n), size(n), size(n).refusing(n + 1), matrix(n, n), ld(n), \
      factors(n), matrix(n, n), ld(n)
#define GENERATED size(n), size(n), size(n).refusing(n + 1), matrix(n, n), ld(n), factors(n)

// clang-format off
static const Family family{"qr", {
    ROUTINE(dgeqrf, FACTORED, work, least(n), info).with_progress(),
    ROUTINE(dgeqlf, FACTORED, work, least(n), info).with_progress(),
    ROUTINE(dgelqf, FACTORED, work, least(n), info).with_progress(),
    ROUTINE(dgerqf, FACTORED, work, least(n), info).with_progress(),
    ROUTINE(dgeqr2, FACTORED, scratch(n), info),
    ROUTINE(dgeql2, FACTORED, scratch(n), info),
    ROUTINE(dgelq2, FACTORED, scratch(n), info),
    ROUTINE(dgerq2, FACTORED, scratch(n), info),
    ROUTINE(dgeqp3, size(n), size(n), graded(n), ld(n), pivots(n).filled([](long i, long) { return i % 3 == 2; }), vector(n), work, length(3 * n + 1), info),
    ROUTINE(dgeqpf, size(n), size(n), graded(n), ld(n), pivots(n).filled(0), vector(n), scratch(3 * n), info),
    ROUTINE(dlaqp2, number(n), number(n), number(0), graded(n), number(n), pivots(n), vector(n), vector(n), vector(n), scratch(n)),
    ROUTINE(dlaqps, number(n), number(n), number(0), number(n / 2), number(0), graded(n), number(n), pivots(n), vector(n), vector(n), vector(n), scratch(n), scratch(n * n), number(n)),
    // Q applied
    ROUTINE(dormqr, PRODUCT('L', 'T'), work, least(n), info),
    ROUTINE(dormql, PRODUCT('R', 'T'), work, least(n), info),
    ROUTINE(dormlq, PRODUCT('L', 'N'), work, least(n), info),
    ROUTINE(dormrq, PRODUCT('R', 'N'), work, least(n), info),
    ROUTINE(dorm2r, PRODUCT('R', 'N'), scratch(n), info),
    ROUTINE(dorm2l, PRODUCT('L', 'N'), scratch(n), info),
    ROUTINE(dorml2, PRODUCT('R', 'T'), scratch(n), info),
    ROUTINE(dormr2, PRODUCT('L', 'T'), scratch(n), info),
    ROUTINE(dormtr, letter('L'), letter('U'), letter('N'), size(n), size(n), matrix(n, n), ld(n), factors(n - 1), matrix(n, n), ld(n), work, least(n), info),
    ROUTINE(dopmtr, letter('R'), letter('L'), letter('T'), size(n), size(n), vector(n * (n + 1) / 2), factors(n - 1), matrix(n, n), ld(n), scratch(n), info),
    ROUTINE(dormhr, letter('R'), letter('N'), size(n), size(n), size(1), size(n), matrix(n, n), ld(n), factors(n - 1), matrix(n, n), ld(n), work, least(n), info),
    ROUTINE(dormbr, letter('P'), letter('L'), letter('N'), size(n), size(n), size(n), matrix(n, n), ld(n), factors(n), matrix(n, n), ld(n), work, least(n), info),
    // Q formed
    ROUTINE(dorgqr, GENERATED, work, least(n), info),
    ROUTINE(dorgql, GENERATED, work, least(n), info),
    ROUTINE(dorglq, GENERATED, work, least(n), info),
    ROUTINE(dorgrq, GENERATED, work, least(n), info),
    ROUTINE(dorg2r, GENERATED, scratch(n), info),
    ROUTINE(dorg2l, GENERATED, scratch(n), info),
    ROUTINE(dorgl2, GENERATED, scratch(n), info),
    ROUTINE(dorgr2, GENERATED, scratch(n), info),
    ROUTINE(dorgtr, letter('L'), size(n), matrix(n, n), ld(n), factors(n - 1), work, least(n - 1), info),
    ROUTINE(dopgtr, letter('U'), size(n), vector(n * (n + 1) / 2), factors(n - 1), matrix(n, n), ld(n), scratch(std::max(0, n - 1)), info),
    ROUTINE(dorghr, size(n), size(1), size(n), matrix(n, n), ld(n), factors(n - 1), work, least(n - 1), info),
    ROUTINE(dorgbr, letter('P'), size(n), size(n), size(n), matrix(n, n), ld(n), factors(n), work, least(n), info),
    // Trapezoids
    ROUTINE(dtzrzf, size(n), size(2 * n).refusing(n - 1), matrix(n, 2 * n), ld(n), vector(n), work, least(n), info),
    ROUTINE(dtzrqf, size(n), size(2 * n), matrix(n, 2 * n), ld(n), vector(n), info),
    ROUTINE(dlatrz, number(n), number(2 * n), number(n), matrix(n, 2 * n), number(n), vector(n), scratch(n)),
    ROUTINE(dormrz, letter('L'), letter('T'), size(n), size(n), size(n / 2), size(n / 2), matrix(n / 2, n), ld(n / 2), factors(n / 2), matrix(n, n), ld(n), work, least(n), info),
    ROUTINE(dormr3, letter('R'), letter('N'), size(n), size(n), size(n / 2), size(n / 2), matrix(n / 2, n), ld(n / 2), factors(n / 2), matrix(n, n), ld(n), scratch(n), info),
    ROUTINE(dlarz, option('L'), number(n), number(n), number(n / 2), vector(n / 2), number(1), real(0.1), matrix(n, n), number(n), scratch(n)),
    ROUTINE(dlatzm, option('R'), number(n), number(n), vector(n), number(1), real(0.1), vector(n), matrix(n, n), number(n), scratch(n)),
    ROUTINE(dlarzt, letter('B'), letter('R'), number(n), number(n), matrix(n, n), number(n), vector(n).filled(0.05), matrix(n, n), number(n)),
    ROUTINE(dlarzb, option('L'), option('N'), letter('B'), letter('R'), number(n), number(n), number(n / 2), number(n / 2), matrix(n, n), number(n), matrix(n, n), number(n), matrix(n, n), number(n), scratch(n * (n / 2)), number(n)),
}};
// clang-format on
