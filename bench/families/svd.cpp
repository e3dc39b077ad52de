/*
 * Enters bidiagonal reductions, singular value decompositions and least squares solvers in the
 * table of measurable routines. The static family ties a name to its option letters, to a set-up
 * that sizes and fills the operands of a Problem, and to a call that passes on their addresses. A
 * set-up has to fill operands before it hands them to renewed, which copies the values as they
 * stand.
 */
#include <algorithm>
#include <cmath>

#include "routines.hpp"

extern "C" void dgebrd_(), dlasq1_(), dbdsqr_(), dbdsdc_(), dgesvd_(), dgesdd_(), dgelsd_(), dgelss_(),
    dgesvj_(), dgejsv_(), dgbbrd_(), dggsvd_(), jorv_lapack_dlasr3();

namespace {

// A negative tolerance for the rank makes dgelss and dgelsd fall back on machine precision.
const double all_values = -1;
const std::int32_t zero = 0;

// The vectors of an m x n matrix; all of them for the job A.
void decomposition(Problem& p) {
  const auto [m, n, unused] = p.size;
  const std::int32_t k = p.size.k = std::min(m, n);
  const bool all = p.letters.find('A') != p.letters.npos;
  p.a = random_matrix(m, n), p.b = random_matrix(std::max(m, n), 1);
  p.d = p.e = p.c = p.tau = Operand(k);
  p.u = Operand(m, all ? m : k), p.v = Operand(all ? n : k, n);
  // Serves as integer work space too. dbdsdc gets it for two arguments, which do not clash because
  // the first is not used for the job I.
  p.pivots.resize(50 * std::max(m, n));
  p.renewed({&p.a, &p.b});
}
void reduction(Problem& p) {
  decomposition(p);
  // A double, so that the products neither overflow nor divide as integers: 1000 x 1000 gives 4e6
  // * (1000 - 333.3), some 2.67e9.
  const double k = p.size.k;
  p.flops = 4 * k * k * (std::max(p.size.m, p.size.n) - k / 3);
}
// With room for the most that any of them needs.
void without_query(Problem& p) {
  decomposition(p);
  // An lwork other than -1 is needed here, as CALL passes it on without a query of its own.
  p.work.resize(p.lwork = 3 * p.size.k * p.size.k + 6 * std::max(p.size.m, p.size.n));
}

// What the reduction makes of a matrix of normal entries: the lengths of ever shorter vectors of them.
void bidiagonal(Problem& p) {
  const std::int32_t n = p.size.n = p.size.m;
  without_query(p);
  for (std::int32_t i = 0; i < n; ++i) {
    // The column sum takes the n - i entries from the diagonal down, the row sum the n - 1 - i to
    // the right of it. For n = 3 these are 3, 2, 1 and 2, 1, 0 entries, so the last e is 0.
    double column = 0, row = 0;
    for (std::int32_t j = i; j < n; ++j) {
      column += std::pow(p.a.values[j + std::size_t(i) * p.a.ld], 2);
      if (j > i) row += std::pow(p.a.values[i + std::size_t(j) * p.a.ld], 2);
    }
    p.d.values[i] = std::sqrt(column), p.e.values[i] = std::sqrt(row);
  }
  p.renewed({&p.d, &p.e});
}

void band(Problem& p) {
  const std::int32_t n = p.size.n = p.size.m;
  p.a = random_matrix(2 * p.size.k + 1, n), p.b = random_matrix(n, 1), p.u = p.v = Operand(n, n);
  p.d = p.e = Operand(n), p.work.resize(2 * n);
  p.renewed({&p.a});
}
void two_matrices(Problem& p) {
  const std::int32_t n = p.size.n = p.size.m;
  p.a = random_matrix(n, n), p.b = random_matrix(n, n), p.u = p.v = p.c = Operand(n, n);
  p.d = p.e = Operand(n), p.work.resize(4 * n), p.pivots.resize(n);
  p.renewed({&p.a, &p.b});
}
std::int32_t common, rest;  // orders that dggsvd finds

// k sweeps.
void sweeps(Problem& p) {
  const auto [m, n, k] = p.size;
  // The calls update a in place, yet it is not registered for renewal: rotations keep lengths, so
  // its entries stay in range.
  p.a = random_matrix(m, n), p.b = random_matrix(std::max(m, n), 2 * k);
  // Sweep j has its cosines in column 2j and the sines of the same random angles in column 2j + 1.
  // The sine is taken first, because the cosine then overwrites the angle.
  for (std::int32_t j = 0; j < k; ++j)
    for (double *c = &p.b.values[2 * j * p.b.ld], *s = c + p.b.ld, *end = s; c < end; ++c, ++s)
      *s = std::sin(*c), *c = std::cos(*c);
  p.flops = 6.0 * m * n * k;
}
void apply_sweeps(Problem& p) {
  // Copies in 64 bits: by_address builds the signature from the argument types, and this kernel is
  // called with ptrdiff_t pointers instead of the int32 ones used for LAPACK.
  const std::ptrdiff_t m = p.size.m, n = p.size.n, k = p.size.k, ldcs = p.b.ld, lda = p.a.ld;
  by_address(jorv_lapack_dlasr3, L(0), "V", L(1), &m, &n, &k, ARRAY(b), &ldcs, ARRAY(a), &lda, ARRAY(c), &m,
             &m);
}

// clang-format off
const Family family{
    {"dlasr3", {{"RL", "FB"}, sweeps, apply_sweeps}},
    {"dgebrd", {{}, reduction, QUERIED(dgebrd, M, N, MATRIX(a), ARRAY(d), ARRAY(e), ARRAY(c), ARRAY(tau), WORK, &info)}},
    {"dgbbrd", {{"NQPB"}, band, CALL(dgbbrd, L(0), M, M, &zero, K, K, MATRIX(a), ARRAY(d), ARRAY(e), MATRIX(u), MATRIX(v), MATRIX(b), p.work.data(), &info)}},
    {"dggsvd", {{"UN", "VN", "QN"}, two_matrices, CALL(dggsvd, L(0), L(1), L(2), M, M, M, &common, &rest, MATRIX(a), MATRIX(b), ARRAY(d), ARRAY(e), MATRIX(u), MATRIX(v), MATRIX(c), p.work.data(), p.pivots.data(), &info)}},
    {"dlasq1", {{}, bidiagonal, CALL(dlasq1, M, ARRAY(d), ARRAY(e), p.work.data(), &info)}},
    {"dbdsqr", {{}, bidiagonal, CALL(dbdsqr, "U", M, M, M, &zero, ARRAY(d), ARRAY(e), MATRIX(v), MATRIX(u), MATRIX(c), p.work.data(), &info)}},
    {"dbdsdc", {{}, bidiagonal, CALL(dbdsdc, "U", "I", M, ARRAY(d), ARRAY(e), MATRIX(u), MATRIX(v), ARRAY(c), p.pivots.data(), p.work.data(), p.pivots.data(), &info)}},
    {"dgesvd", {{"ASN", "ASN"}, decomposition, QUERIED(dgesvd, L(0), L(1), M, N, MATRIX(a), ARRAY(d), MATRIX(u), MATRIX(v), WORK, &info)}},
    {"dgesdd", {{"ASON"}, decomposition, QUERIED(dgesdd, L(0), M, N, MATRIX(a), ARRAY(d), MATRIX(u), MATRIX(v), WORK, p.pivots.data(), &info)}},
    {"dgelss", {{}, decomposition, QUERIED(dgelss, M, N, &one, MATRIX(a), MATRIX(b), ARRAY(d), &all_values, p.iwork.data(), WORK, &info)}},
    {"dgelsd", {{}, decomposition, QUERIED(dgelsd, M, N, &one, MATRIX(a), MATRIX(b), ARRAY(d), &all_values, p.iwork.data(), WORK, p.pivots.data(), &info)}},
    {"dgesvj", {{"UN", "VN"}, without_query, CALL(dgesvj, "G", L(0), L(1), M, N, MATRIX(a), ARRAY(d), &zero, MATRIX(v), WORK, &info)}},
    {"dgejsv", {{"UN", "VN"}, without_query, CALL(dgejsv, "C", L(0), L(1), "R", "N", "N", M, N, MATRIX(a), ARRAY(d), MATRIX(u), MATRIX(v), WORK, p.pivots.data(), &info)}},
};
// clang-format on

}  // namespace
