/*
 * Times orthogonal factorizations, products with their reflectors, the matrices generated from
 * these, least squares and sequences of plane rotations. Factorizations start from random
 * matrices, whereas products and generations get made-up reflectors, so no factorization has to
 * run first. What a call overwrites is marked for renewal where its old contents matter. The
 * macros before the table build the entries of routines that differ only in name or in how they
 * store their reflectors.
 */
#include <algorithm>
#include <cmath>

#include "routines.hpp"

extern "C" void dgeqrf_(), dgeqlf_(), dgelqf_(), dgerqf_(), dgeqp3_(), dgels_(), dlasr_(), dormqr_(),
    dormql_(), dormlq_(), dormrq_(), dorgqr_(), dorgql_(), dorglq_(), dorgrq_();

namespace {

void factorization(Problem& p) {
  const double longer = std::max(p.size.m, p.size.n), shorter = std::min(p.size.m, p.size.n);
  // For dgels b holds the right-hand side on entry and the solution on return, so it needs the
  // longer of the two lengths.
  p.a = random_matrix(p.size.m, p.size.n), p.b = random_matrix(std::int64_t(longer), 1),
  p.tau = Operand(std::int64_t(shorter));
  p.renewed({&p.a, &p.b});
  // For 1000 x 300 that is 2 * 90000 * (1000 - 100) = 1.62e8.
  p.flops = 2 * shorter * shorter * (longer - shorter / 3);
}

// Small tails make nearly orthogonal reflectors with tau = 2, whatever their form.
void reflectors(Problem& p, std::int64_t rows, std::int64_t columns) {
  p.a = Operand(rows, columns), p.tau = Operand(std::min(rows, columns));
  fill_at_random(p.a.values, 0.01 / double(std::max(rows, columns)));
  std::ranges::fill(p.tau.values, 2);
}
// k reflectors, at most as many as their order, on m x n.
template <bool ByColumns>
void product(Problem& p) {
  const bool left = p.letters[0] == 'L';
  // The routines refuse more reflectors than their order. The smaller number is written back to
  // the problem, because the call takes k from there.
  const std::int32_t order = left ? p.size.m : p.size.n, k = p.size.k = std::min(p.size.k, order);
  // Reflectors lie in the columns of an order x k matrix or in the rows of a k x order one.
  reflectors(p, ByColumns ? order : k, ByColumns ? k : order);
  p.c = random_matrix(p.size.m, p.size.n);
  // With 1000 rows, 500 columns and 100 reflectors from the left: 2 * 500 * 100 * 1900 = 1.9e8.
  p.flops = 2.0 * (left ? p.size.n : p.size.m) * k * (2.0 * order - k);
}
void generation(Problem& p) {
  // Used for its flops, which are the same when k is the smaller dimension. Its matrix is then
  // replaced, so the originals are dropped first and the reflectors marked afterwards.
  factorization(p);
  p.size.k = std::min(p.size.m, p.size.n);
  p.originals.clear();
  reflectors(p, p.size.m, p.size.n);
  p.renewed({&p.a});
}

void rotations(Problem& p) {
  p.a = random_matrix(p.size.m, p.size.n), p.u = p.v = Operand(std::max(p.size.m, p.size.n));
  // As 0.36 + 0.64 = 1, the rotations keep lengths, and a can be rotated over and over without
  // renewal.
  std::ranges::fill(p.u.values, 0.6), std::ranges::fill(p.v.values, 0.8);
  // A rotation takes 6 flops for two elements, and nearly every element takes part in two.
  p.flops = 6.0 * p.size.m * p.size.n;
}

void with_free_columns(Problem& p) {
  // A zero leaves a column free to move. dgeqp3 returns its permutation in the same place, and
  // those numbers would fix columns at the front in the next call, so they are cleared every time.
  p.pivots.assign(p.size.n, 0);
  QUERIED(dgeqp3, M, N, MATRIX(a), p.pivots.data(), ARRAY(tau), WORK, &info)(p);
}

// The name serves twice, as the key in the table and as the routine to call.
#define FACTOR(name)                                                                      \
  {                                                                                       \
    #name, { {}, factorization, QUERIED(name, M, N, MATRIX(a), ARRAY(tau), WORK, &info) } \
  }
// The letters begin with L and T, which are thus the choice when none is asked for.
#define MULTIPLY(name, by_columns)                                                          \
  {                                                                                         \
    #name, {                                                                                \
      {"LR", "TN"}, product<by_columns>,                                                    \
          QUERIED(name, L(0), L(1), M, N, K, MATRIX(a), ARRAY(tau), MATRIX(c), WORK, &info) \
    }                                                                                       \
  }
#define GENERATE(name)                                                                    \
  {                                                                                       \
    #name, { {}, generation, QUERIED(name, M, N, K, MATRIX(a), ARRAY(tau), WORK, &info) } \
  }

// clang-format off
const Family family{
    FACTOR(dgeqrf), FACTOR(dgeqlf), FACTOR(dgelqf), FACTOR(dgerqf),
    MULTIPLY(dormqr, true), MULTIPLY(dormql, true), MULTIPLY(dormlq, false), MULTIPLY(dormrq, false),
    GENERATE(dorgqr), GENERATE(dorgql), GENERATE(dorglq), GENERATE(dorgrq),
    {"dgeqp3", {{}, factorization, with_free_columns}},
    {"dgels",  {{"NT"}, factorization, QUERIED(dgels, L(0), M, N, &one, MATRIX(a), MATRIX(b), WORK, &info)}},
    {"dlasr",  {{"LR", "VTB", "FB"}, rotations, CALL(dlasr, L(0), L(1), L(2), M, N, ARRAY(u), ARRAY(v), MATRIX(a))}},
};
// clang-format on

}  // namespace
