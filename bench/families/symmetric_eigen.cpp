/*
 * Enters the symmetric eigenvalue routines and the reductions that lead to them in the table of
 * measurable routines. The set-ups build on dense, which makes the order n count for m too and
 * registers a for renewal; those for bands and pencils then adjust what is registered and the
 * flops. The calls in the family rely on the array lengths chosen there.
 */
#include <cmath>

#include "routines.hpp"

extern "C" void dsytrd_(), dsptrd_(), dsygst_(), dsteqr_(), dsterf_(), dstedc_(), dstebz_(), dstemr_(),
    dsbtrd_(), dsyev_(), dsyevd_(), dsyevr_(), dsbevd_(), dsygvd_();

namespace {

const double zero = 0;
// Outputs that nothing here reads. dstemr also reads relative, which starts as 0 and so does not
// ask for high relative accuracy.
std::int32_t found, blocks, relative;

// A random symmetric matrix, of either triangle.
void dense(Problem& p) {
  const int n = p.size.m = p.size.n;
  p.a = random_matrix(n, n), p.d = Operand(n), p.e = Operand(n), p.tau = Operand(n);
  p.renewed({&p.a});
}
void reduction(Problem& p) {
  dense(p);
  p.flops = 4. / 3 * p.size.n * p.size.n * p.size.n;
}
void pencil(Problem& p) {
  dense(p);
  // The plain Operand is positive definite: beside its diagonal of 1 no entry exceeds 0.5 / n, so
  // for n = 100 a row has at most 99 * 0.005 = 0.495 there. dsygst takes it as a Cholesky factor
  // as it stands.
  p.b = Operand(p.size.n, p.size.n);
  p.flops = 1. * p.size.n * p.size.n * p.size.n;
}
// Its tridiagonal form has normal numbers on the diagonal, and beside it the lengths of ever shorter columns.
void tridiagonal(Problem& p) {
  const int n = p.size.m = p.size.n;
  p.d = random_matrix(n, 1), p.e = random_matrix(n, 1), p.a = Operand(n, n), p.b = Operand(n),
  p.c = Operand(4 * n);
  // The length of k normal numbers is about sqrt(k) with a spread of 1 / sqrt(2): for n = 101 the
  // first e is 10, give or take 0.7.
  for (int i = 0; i < n; ++i) p.e.values[i] = std::sqrt(n - 1. - i) + p.e.values[i] / std::sqrt(2.);
  // dstebz sets the length: two arrays of n, then 3n of work space from INTEGERS(2) on.
  p.pivots.resize(5 * n);
  p.renewed({&p.d, &p.e});
}

void band(Problem& p) {
  dense(p);
  p.b = random_matrix(p.size.k + 1, p.size.n);
  // Here b holds the input that is overwritten, while a merely receives vectors, so the copy of a
  // that dense registered is dropped.
  p.originals.clear(), p.renewed({&p.b});
  p.flops = 6. * p.size.n * p.size.n * p.size.k;
}
void definite_pencil(Problem& p) {
  pencil(p);
  // dsygvd leaves a Cholesky factor in b; without renewal the next call would factor that.
  p.renewed({&p.b});
  p.flops = 0;
}
void with_vectors(Problem& p) {
  dense(p);
  p.b = Operand(p.size.n, p.size.n), p.pivots.resize(2 * p.size.n);
}

#define INTEGERS(i) p.pivots.data() + (i) * p.size.n

// clang-format off
const Family family{
    {"dsytrd", {{"LU"}, reduction, QUERIED(dsytrd, L(0), N, MATRIX(a), ARRAY(d), ARRAY(e), ARRAY(tau), WORK, &info)}},
    {"dsptrd", {{"LU"}, reduction, CALL(dsptrd, L(0), N, ARRAY(a), ARRAY(d), ARRAY(e), ARRAY(tau), &info)}},
    {"dsygst", {{"LU", "123"}, pencil, [](Problem& p) { const std::int32_t type = p.letters[1] - '0'; by_address(dsygst_, &type, L(0), N, MATRIX(a), MATRIX(b), &info); }}},
    {"dsterf", {{}, tridiagonal, CALL(dsterf, N, ARRAY(d), ARRAY(e), &info)}},
    {"dsteqr", {{"IN"}, tridiagonal, CALL(dsteqr, L(0), N, ARRAY(d), ARRAY(e), MATRIX(a), ARRAY(c), &info)}},
    {"dstedc", {{"IV"}, tridiagonal, QUERIED(dstedc, L(0), N, ARRAY(d), ARRAY(e), MATRIX(a), WORK, IWORK, &info)}},
    {"dstebz", {{}, tridiagonal, CALL(dstebz, "A", "E", N, &zero, &zero, &one, &one, &zero, ARRAY(d), ARRAY(e), &found, &blocks, ARRAY(b), INTEGERS(0), INTEGERS(1), ARRAY(c), INTEGERS(2), &info)}},
    {"dstemr", {{"VN"}, tridiagonal, QUERIED(dstemr, L(0), "A", N, ARRAY(d), ARRAY(e), &zero, &zero, &one, &one, &found, ARRAY(b), MATRIX(a), N, INTEGERS(0), &relative, WORK, IWORK, &info)}},
    {"dsbtrd", {{"NV", "LU"}, band, CALL(dsbtrd, L(0), L(1), N, K, MATRIX(b), ARRAY(d), ARRAY(e), MATRIX(a), ARRAY(tau), &info)}},
    {"dsyev",  {{"NV", "LU"}, dense, QUERIED(dsyev, L(0), L(1), N, MATRIX(a), ARRAY(d), WORK, &info)}},
    {"dsyevd", {{"VN", "LU"}, dense, QUERIED(dsyevd, L(0), L(1), N, MATRIX(a), ARRAY(d), WORK, IWORK, &info)}},
    {"dsbevd", {{"VN", "LU"}, band, QUERIED(dsbevd, L(0), L(1), N, K, MATRIX(b), ARRAY(d), MATRIX(a), WORK, IWORK, &info)}},
    {"dsygvd", {{"VN", "LU"}, definite_pencil, QUERIED(dsygvd, &one, L(0), L(1), N, MATRIX(a), MATRIX(b), ARRAY(d), WORK, IWORK, &info)}},
    {"dsyevr", {{"VN", "LU"}, with_vectors, QUERIED(dsyevr, L(0), "A", L(1), N, MATRIX(a), &zero, &zero, &one, &one, &zero, &found, ARRAY(d), MATRIX(b), INTEGERS(0), WORK, IWORK, &info)}},
};
// clang-format on

}  // namespace
