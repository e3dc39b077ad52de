#include "support/lapack_routines.hpp"

using namespace lapack_call;

namespace {

// A Schur form with a pair in the first two of every three rows, and a triangle that goes with it.
double schur_entry(long i, long j) {
  if (i == j) return double(i + 1 - (i % 3 == 1));
  return i < j ? 1.0 / double(1 + j - i) : i == j + 1 && i % 3 == 1 ? -0.5 : 0;
}
double triangle_entry(long i, long j) {
  return i == j ? 2 : i > j || (j == i + 1 && i % 3 == 0) ? 0 : 0.25 / double((j - i) * (j - i));
}
// Its eigenvalues lie well apart. In large drivers rounding still changes their order, so those lines keep to
// small orders, and the families' own tests run them without memory.
double full_entry(long i, long j) {
  return schur_entry(i, j) + (i > j ? 0.1 * std::sin(double(i * i + 7 * i * j + j)) : 0);
}

Argument schur(int n) { return matrix(n, n).filled(schur_entry); }
Argument negative_schur(int n) {
  return matrix(n, n).filled([](long i, long j) { return -schur_entry(i, j); });
}
Argument triangle(int n) { return matrix(n, n).filled(triangle_entry); }
Argument full(int n) { return matrix(n, n).filled(full_entry); }
Argument hessenberg(int n) {
  return matrix(n, n).filled([](long i, long j) { return i <= j + 1 ? full_entry(i, j) : 0; });
}
Argument square(int n) { return matrix(n, n); }
Argument vectors(int n) { return matrix(n, n).up_to_sign(); }
Argument factors(int n) { return vector(n).filled(2); }

// The real eigenvalues in the rows 3 and 6.
Argument selection(int n) {
  return pivots(n).filled([](long i, long) { return i == 2 || i == 5; });
}
int selected(int n) { return (n >= 3) + (n >= 6); }
int coupled(int n) { return selected(n) * (n - selected(n)); }
Argument room_for(int columns) { return number(columns).refusing(columns - 1); }
Argument row(int i) { return number(i).refusing(0); }
Argument last_row(int n) { return number(n).refusing(n + 1); }
Argument unchecked(Argument a) { return a.wrong.reset(), a; }

const Argument count = iscratch(1);  // a result that is told before the last checks
const Argument yes = number(1), out = real(0), integer_out = number(0);

#define HESSENBERG_QR                                                                                    \
  yes, yes, number(n), number(1), number(n), hessenberg(n).destroyed(), number(n), vector(n), vector(n), \
      number(1), number(n), square(n).destroyed(), number(n)
#define DEFLATION                                                                                       \
  yes, yes, number(n), number(1), number(n), number(4), hessenberg(n), number(n), number(1), number(n), \
      square(n), number(n), integer_out, integer_out, vector(n), vector(n), scratch(16), number(4),     \
      number(4), scratch(16), number(4), number(3), scratch(12), number(3), scratch(8), number(8)
#define PANEL                                                                                         \
  number(n), number(2), number(3), full(n), number(n), vector(3), square(3), number(3), matrix(n, 3), \
      number(n)
#define SYLVESTER                                                                                  \
  row(n), row(n), schur(n), ld(n), negative_schur(n), ld(n), square(n), ld(n), triangle(n), ld(n), \
      triangle(n), ld(n), square(n), ld(n), out

// clang-format off
const Family standard{"schur", {
    ROUTINE(dgeev, letter('V'), letter('V'), size(n), full(n).destroyed(), ld(n), vector(n), vector(n), vectors(n), ld(n), vectors(n), ld(n), work, least(4 * n).out_of_turn(), info).reported_as("DGEEV").orders(0, 30),
    ROUTINE(dgeevx, letter('B'), letter('V'), letter('V'), letter('B'), size(n), full(n).destroyed(), ld(n), vector(n), vector(n), vectors(n), ld(n), vectors(n), ld(n), integer_out, integer_out, vector(n), out, vector(n), vector(n).destroyed(), work, least(n * (n + 6)), iscratch(std::max(0, 2 * n - 2)), info).orders(0, 30),
    ROUTINE(dgebal, letter('B'), size(n), full(n), ld(n), integer_out, integer_out, vector(n), info),
    ROUTINE(dgebak, letter('B'), letter('L'), size(n), row(1), last_row(n), factors(n), size(n), square(n), ld(n), info),
    ROUTINE(dgehrd, size(n), row(1), last_row(n), full(n), ld(n), vector(std::max(0, n - 1)), work, least(n), info),
    ROUTINE(dlahr2, PANEL).orders(5),
    ROUTINE(dlahrd, PANEL).orders(5),
    ROUTINE(dhsein, letter('B'), letter('N'), letter('N'), selection(n), size(n), schur(n), ld(n), vector(n).filled([](long i, long) { return schur_entry(i, i); }), vector(n).filled(0), matrix(n, 2), ld(n), matrix(n, 2), ld(n), room_for(selected(n)), count, scratch(n * (n + 2)), pivots(2), pivots(2), info),
    ROUTINE(dlaein, yes, yes, number(n), schur(n), number(n), real(1), real(0.5), vector(n), vector(n), scratch(n * (n + 1)), number(n + 1), scratch(n), real(1e-15), real(1e-290), real(1e290), info).orders(2),
    ROUTINE(dhseqr, letter('S'), letter('I'), size(n), row(1), last_row(n), hessenberg(n).destroyed(), ld(n), vector(n), vector(n), square(n).destroyed(), ld(n), work, least(n), info),
    ROUTINE(dlahqr, HESSENBERG_QR, info),
    ROUTINE(dlaqr0, HESSENBERG_QR, work, unchecked(least(n <= 11 ? 1 : n)), info),
    ROUTINE(dlaqr4, HESSENBERG_QR, work, unchecked(least(n <= 11 ? 1 : n)), info),
    ROUTINE(dlaqr1, number(3), full(3), number(3), real(1), real(2), real(1), real(-2), vector(3)),
    ROUTINE(dlaqr2, DEFLATION),
    ROUTINE(dlaqr3, DEFLATION),
    ROUTINE(dlaqr5, yes, yes, number(2), number(n), number(1), number(n), number(4), vector(4), vector(4).filled(0), hessenberg(n), number(n), number(1), number(n), square(n), number(n), scratch(6), number(3), scratch(81), number(9), number(5), scratch(45), number(5), number(5), scratch(45), number(9)),
    ROUTINE(dlanv2, real(1), real(2), real(-3), real(4), out, out, out, out, out, out),
    ROUTINE(dlaexc, yes, number(n), schur(n), number(n), square(n), number(n), number(1), number(2), number(1), scratch(n), info),
    ROUTINE(dtrexc, letter('V'), size(n), schur(n), ld(n), square(n), ld(n), row(1), last_row(n), scratch(n), info).orders(1),
    ROUTINE(dtrsen, letter('B'), letter('V'), selection(n), size(n), schur(n), ld(n), square(n), ld(n), vector(n), vector(n), count, out, out, work, least(2 * coupled(n)), iwork, least(coupled(n)), info),
    ROUTINE(dtrevc, letter('B'), letter('B'), selection(n), size(n), schur(n), ld(n), square(n), ld(n), square(n), ld(n), room_for(n), count, scratch(3 * n), info),
    ROUTINE(dtrsna, letter('B'), letter('S'), selection(n), size(n), schur(n), ld(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), room_for(selected(n)), count, scratch(n * (n + 6)), ld(n), iscratch(std::max(0, 2 * n - 2)), info),
    ROUTINE(dtrsyl, letter('N'), letter('T'), row(1), size(n), size(n), schur(n), ld(n), schur(n), ld(n), square(n), ld(n), out, info),
    ROUTINE(dlasy2, yes, yes, number(1), number(2), number(2), schur(2), number(2), square(2), number(2), square(2), number(2), out, square(2), number(2), out, info),
    ROUTINE(dlaln2, yes, number(2), number(2), real(1e-10), real(1), schur(2), number(2), real(1), real(2), square(2), number(2), real(3), real(4), square(2), number(2), out, out, info),
    ROUTINE(dlaqtr, yes, yes, number(n), schur(n), number(n), vector(n), real(1), out, vector(n), scratch(n), info),
}};

const Family generalized{"generalized", {
    ROUTINE(dggev, letter('V'), letter('V'), size(n), full(n).destroyed(), ld(n), triangle(n).destroyed(), ld(n), vector(n), vector(n), vector(n), vectors(n), ld(n), vectors(n), ld(n), work, least(8 * n), info).orders(0, 30),
    ROUTINE(dggevx, letter('B'), letter('V'), letter('V'), letter('B'), size(n), full(n).destroyed(), ld(n), triangle(n).destroyed(), ld(n), vector(n), vector(n), vector(n), vectors(n), ld(n), vectors(n), ld(n), integer_out, integer_out, vector(n), vector(n), out, out, vector(n), vector(n), work, length(n == 0 ? 1 : 2 * n * (n + 4) + 16), iscratch(n + 6), pivots(n), info).orders(0, 30),
    ROUTINE(dgegs, letter('V'), letter('V'), size(n), full(n).destroyed(), ld(n), triangle(n).destroyed(), ld(n), vector(n), vector(n), vector(n), vectors(n), ld(n), vectors(n), ld(n), work, least(4 * n), info).orders(0, 30),
    ROUTINE(dggbal, letter('B'), size(n), full(n), ld(n), triangle(n), ld(n), integer_out, integer_out, vector(n), vector(n), scratch(6 * n), info),
    ROUTINE(dggbak, letter('B'), letter('R'), size(n), row(1), last_row(n), factors(n), factors(n), size(n), square(n), ld(n), info),
    ROUTINE(dgghrd, letter('I'), letter('V'), size(n), row(1), last_row(n), full(n), ld(n), triangle(n), ld(n), square(n), ld(n), square(n), ld(n), info),
    ROUTINE(dhgeqz, letter('S'), letter('I'), letter('V'), size(n), row(1), last_row(n), hessenberg(n), ld(n), triangle(n), ld(n), vector(n), vector(n), vector(n), square(n), ld(n), square(n), ld(n), work, least(n), info),
    ROUTINE(dtgevc, letter('B'), letter('B'), selection(n), size(n), schur(n), ld(n), triangle(n), ld(n), square(n), ld(n), square(n), ld(n), room_for(n), integer_out, scratch(6 * n), info),
    ROUTINE(dlag2, schur(2), number(2), triangle(2), number(2), real(1e-300), out, out, out, out, out),
    ROUTINE(dlagv2, square(2), number(2), triangle(2), number(2), vector(2), vector(2), vector(2), out, out, out, out),
    ROUTINE(dtgex2, yes, yes, number(n), schur(n), number(n), triangle(n), number(n), square(n), number(n), square(n), number(n), number(1), number(2), number(1), scratch(std::max(18, 3 * n)), number(std::max(18, 3 * n)), info),
    ROUTINE(dtgexc, yes, yes, size(n), schur(n), ld(n), triangle(n), ld(n), square(n), ld(n), square(n), ld(n), row(1).not_for_queries(), last_row(n).not_for_queries(), work, length(n <= 1 ? 1 : 4 * n + 16), info).orders(1),
    ROUTINE(dtgsen, size(5), yes, yes, selection(n), size(n), schur(n), ld(n), triangle(n), ld(n), vector(n), vector(n), vector(n), square(n), ld(n), square(n), ld(n), count, out, out, vector(2), work, length(std::max(4 * n + 16, 4 * coupled(n))), iwork, length(std::max(n + 6, 2 * coupled(n))), info),
    ROUTINE(dtgsna, letter('B'), letter('S'), selection(n), size(n), schur(n), ld(n), triangle(n), ld(n), matrix(n, 2), ld(n), matrix(n, 2), ld(n), vector(2), vector(2), room_for(selected(n)), count, work, length(n == 0 ? 1 : 2 * n * (n + 2) + 16), iscratch(n + 6), info),
    ROUTINE(dtgsyl, letter('N'), size(2), SYLVESTER, out, work, length(2 * n * n), iscratch(2 * n + 6), info).orders(1, 40),
    ROUTINE(dtgsy2, letter('N'), size(1), SYLVESTER, real(1), real(0), iscratch(2 * n + 2), integer_out, info).orders(1, 40),
    ROUTINE(dlatdf, number(2), number(n), square(n), number(n), vector(n), real(1), real(0), pivots(n), pivots(n)).orders(0, 8),
    ROUTINE(dggsvd, letter('U'), letter('V'), letter('Q'), size(n), size(n), size(n), integer_out, integer_out, full(n), ld(n), square(n), ld(n), vector(n), vector(n), square(n), ld(n), square(n), ld(n), square(n), ld(n), scratch(4 * n), pivots(n), info).orders(0, 30),
    ROUTINE(dggsvp, letter('U'), letter('V'), letter('Q'), size(n), size(n), size(n), full(n), ld(n), square(n), ld(n), real(1e-12), real(1e-12), integer_out, integer_out, square(n), ld(n), square(n), ld(n), square(n), ld(n), iscratch(n), scratch(n), scratch(3 * n), info).orders(0, 30),
    ROUTINE(dtgsja, letter('I'), letter('V'), letter('I'), size(n), size(n), size(n), number(0), number(n), square(n).filled([](long i, long j) { return i <= j ? schur_entry(i, j) : 0; }), ld(n), triangle(n), ld(n), real(1e-12), real(1e-12), vector(n), vector(n), square(n), ld(n), square(n), ld(n), square(n), ld(n), scratch(2 * n), integer_out, info).orders(0, 30),
    ROUTINE(dlags2, yes, real(1), real(2), real(3), real(4), real(5), real(7), out, out, out, out, out, out),
    ROUTINE(dlapll, number(n), vector(n), number(1), factors(n), number(1), out),
}};
// clang-format on

}  // namespace
