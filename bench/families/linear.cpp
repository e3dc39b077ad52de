// Symmetric, band and tridiagonal systems of order m, with n right-hand sides and k diagonals on each side.
#include "routines.hpp"

extern "C" void dpotrf_(), dpotrs_(), dpotri_(), dtrtri_(), dpstrf_(), dpftrf_(), dpptrf_(), dpptrs_(),
    dpbtrf_(), dpbtrs_(), dsytrf_(), dsptrf_(), dsytrs_(), dsptrs_(), dgbtrf_(), dgbtrs_(), dgtsv_(),
    dptsv_(), dpttrs_(), dtrttp_(), dtrttf_();

namespace {

// The common ground of the set-ups for full and packed matrices: the matrix in a, room for a
// packed triangle in b, workspace in c, and flops as a share of the cube of the order. A third is
// the cost of a Cholesky factorization, 3.3e8 for m = 1000.
void cubic(Problem& p, Operand a, double share = 1.0 / 3) {
  const double n = p.size.m;
  // The 1L makes the product a long before it can overflow: 50000 * 50001 is beyond an int. The 2
  // m numbers of c are what dpstrf wants as workspace.
  p.a = std::move(a), p.b = Operand(p.size.m * (p.size.m + 1L) / 2), p.c = Operand(2 * p.size.m);
  p.pivots.resize(p.size.m);
  p.flops = share * n * n * n;
}
// A factorization overwrites a, so a is marked for renewal, after it has been put in place.
void in_full(Problem& p, Operand a, double share = 1.0 / 3) {
  cubic(p, std::move(a), share), p.renewed({&p.a});
}
// Copies one triangle of a to b. What is to be renewed is left to the caller: b for a
// factorization, the right-hand sides for a solution.
void packed(Problem& p, Operand a) {
  cubic(p, std::move(a));
  by_address(dtrttp_, L(0), M, MATRIX(a), ARRAY(b), &info);
}
Operand dominant(const Problem& p) { return {p.size.m, p.size.m}; }
Operand random_square(const Problem& p) { return random_matrix(p.size.m, p.size.m); }

void definite(Problem& p) { in_full(p, dominant(p)); }
// Here dpotri takes a as a triangular factor, so no dpotrf runs before it. The inverse costs twice
// as much as the factorization would.
void definite_inverse(Problem& p) { in_full(p, dominant(p), 2.0 / 3); }
void indefinite(Problem& p) { in_full(p, random_square(p)); }
void definite_packed(Problem& p) { packed(p, dominant(p)), p.renewed({&p.b}); }
void indefinite_packed(Problem& p) { packed(p, random_square(p)), p.renewed({&p.b}); }
void definite_rectangle(Problem& p) {
  cubic(p, dominant(p));
  // The rectangular form holds as many numbers as a packed triangle, so it fits into b.
  by_address(dtrttf_, L(0), L(1), M, MATRIX(a), ARRAY(b), &info);
  p.renewed({&p.b});
}
// The diagonal is shuffled, so that the pivots come from anywhere.
void semidefinite(Problem& p) {
  Operand a = dominant(p);
  // A step of ld + 1 goes down the diagonal. The added numbers, 0, 856, 703, 550 and so on, are
  // never negative, so they take nothing from definiteness.
  for (std::int64_t i = 0; i < p.size.m; ++i) a.values[i * (a.ld + 1)] += double(i * 7919 % 1009);
  in_full(p, a);
}

// Comes last in a set-up, as it replaces the flops of the factorization by those of the solution
// alone.
void right_sides(Problem& p, double flops_each) {
  p.d = random_matrix(p.size.m, p.size.n);
  p.renewed({&p.d});
  p.flops = flops_each * p.size.n;
}
void definite_factor(Problem& p) {
  cubic(p, dominant(p));
  // The factorization is part of the set-up, so only the solutions are timed. Each needs two
  // triangular systems of m * m flops.
  by_address(dpotrf_, L(0), M, MATRIX(a), &info);
  right_sides(p, 2.0 * p.size.m * p.size.m);
}
void definite_packed_factor(Problem& p) { packed(p, dominant(p)), right_sides(p, 2.0 * p.size.m * p.size.m); }
void indefinite_factor(Problem& p) {
  // Serves dsytrs and dsptrs alike. This call shapes the operands; its copy in b is replaced
  // below, once a holds the factors.
  packed(p, random_square(p));
  // The macro yields a function, which is called at once. The pivots it leaves serve the full and
  // the packed factors.
  QUERIED(dsytrf, L(0), M, MATRIX(a), p.pivots.data(), WORK, &info)(p);
  by_address(dtrttp_, L(0), M, MATRIX(a), ARRAY(b), &info);
  right_sides(p, 2.0 * p.size.m * p.size.m);
}

void definite_band(Problem& p) {
  p.a = Operand(p.size.k + 1, p.size.m);
  fill_at_random(p.a.values, 1.0 / (p.size.k + 1));
  // The diagonal is set after the fill, in row k or row 0. A matrix row has up to 2 k numbers
  // beside it; if none exceeds 1 / (k + 1), they sum to less than 2, which keeps the matrix
  // definite. For k = 3 that is 6 / 4.
  for (std::int64_t j = 0; j < p.size.m; ++j)
    p.a.values[j * p.a.ld + (p.letters[0] == 'U' ? p.size.k : 0)] = 2;
  p.renewed({&p.a});
  p.flops = double(p.size.m) * p.size.k * p.size.k;
}
void definite_band_factor(Problem& p) {
  definite_band(p);
  // Without this, a renewal would put the unfactored band back over the factors.
  p.originals.clear();
  by_address(dpbtrf_, L(0), M, K, MATRIX(a), &info);
  right_sides(p, 4.0 * p.size.m * p.size.k);
}
void general_band(Problem& p) {
  // Besides its 2 k + 1 diagonals the band needs k more rows, which dgbtrf fills when it
  // interchanges rows: 7 rows for k = 2.
  p.a = random_matrix(3 * p.size.k + 1, p.size.m);
  p.renewed({&p.a});
  p.pivots.resize(p.size.m);
  // Interchanges widen the upper factor to 2 k diagonals, so a step updates k rows by 2 k columns
  // at two flops each.
  p.flops = 4.0 * p.size.m * p.size.k * p.size.k;
}
void general_band_factors(Problem& p) {
  general_band(p);
  p.originals.clear();
  by_address(dgbtrf_, M, M, K, K, MATRIX(a), p.pivots.data(), &info);
  // For each unknown, 2 k flops with the lower factor and 4 k with the widened upper one.
  right_sides(p, 6.0 * p.size.m * p.size.k);
}

// Only the time counts: these wait for their divisions.
void tridiagonal(Problem& p) {
  // One side diagonal goes to a, the main one to b and the other side to c. The symmetric routines
  // use only a and b.
  p.a = p.b = p.c = random_matrix(p.size.m, 1);
  for (double& x : p.a.values) x /= 8;
  for (double& x : p.b.values) x = 2 + x / 8;
  p.renewed({&p.a, &p.b, &p.c});
  // Without flops the arithmetic column stays blank.
  right_sides(p, 0);
}

// A negative value makes dpstrf choose its tolerance itself.
const double default_tolerance = -1;
std::int32_t rank;

// clang-format off
const Family family{
    {"dpotrf", {{"LU"}, definite, CALL(dpotrf, L(0), M, MATRIX(a), &info)}},
    {"dpotrs", {{"LU"}, definite_factor, CALL(dpotrs, L(0), M, N, MATRIX(a), MATRIX(d), &info)}},
    {"dtrtri", {{"LU", "NU"}, definite, CALL(dtrtri, L(0), L(1), M, MATRIX(a), &info)}},
    {"dpotri", {{"LU"}, definite_inverse, CALL(dpotri, L(0), M, MATRIX(a), &info)}},
    {"dpstrf", {{"LU"}, semidefinite, CALL(dpstrf, L(0), M, MATRIX(a), p.pivots.data(), &rank, &default_tolerance, ARRAY(c), &info)}},
    {"dpftrf", {{"NT", "LU"}, definite_rectangle, CALL(dpftrf, L(0), L(1), M, ARRAY(b), &info)}},
    {"dpptrf", {{"LU"}, definite_packed, CALL(dpptrf, L(0), M, ARRAY(b), &info)}},
    {"dpptrs", {{"LU"}, definite_packed_factor, CALL(dpptrs, L(0), M, N, ARRAY(b), MATRIX(d), &info)}},
    {"dpbtrf", {{"LU"}, definite_band, CALL(dpbtrf, L(0), M, K, MATRIX(a), &info)}},
    {"dpbtrs", {{"LU"}, definite_band_factor, CALL(dpbtrs, L(0), M, K, N, MATRIX(a), MATRIX(d), &info)}},
    {"dsytrf", {{"LU"}, indefinite, QUERIED(dsytrf, L(0), M, MATRIX(a), p.pivots.data(), WORK, &info)}},
    {"dsptrf", {{"LU"}, indefinite_packed, CALL(dsptrf, L(0), M, ARRAY(b), p.pivots.data(), &info)}},
    {"dsytrs", {{"LU"}, indefinite_factor, CALL(dsytrs, L(0), M, N, MATRIX(a), p.pivots.data(), MATRIX(d), &info)}},
    {"dsptrs", {{"LU"}, indefinite_factor, CALL(dsptrs, L(0), M, N, ARRAY(b), p.pivots.data(), MATRIX(d), &info)}},
    {"dgbtrf", {{}, general_band, CALL(dgbtrf, M, M, K, K, MATRIX(a), p.pivots.data(), &info)}},
    {"dgbtrs", {{"NT"}, general_band_factors, CALL(dgbtrs, L(0), M, K, K, N, MATRIX(a), p.pivots.data(), MATRIX(d), &info)}},
    {"dgtsv",  {{}, tridiagonal, CALL(dgtsv, M, N, ARRAY(a), ARRAY(b), ARRAY(c), MATRIX(d), &info)}},
    {"dptsv",  {{}, tridiagonal, CALL(dptsv, M, N, ARRAY(b), ARRAY(a), MATRIX(d), &info)}},
    {"dpttrs", {{}, tridiagonal, CALL(dpttrs, M, N, ARRAY(b), ARRAY(a), MATRIX(d), &info)}},
};
// clang-format on

}  // namespace
