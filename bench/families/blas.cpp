/*
 * Tells the bench how to time the BLAS routines, from vector operations to matrix products. Each
 * entry of the table at the end joins a name with its letters, a set-up and a call. The set-up
 * runs once, with size and letters already filled in; it shapes the operands and states the flops
 * or the traffic by which the rate is judged. Vector and matrix-vector routines state traffic
 * alone, matrix products both. The set-ups read letters by position, so the order of the letters
 * in an entry must fit its set-up.
 */
#include <algorithm>

#include "routines.hpp"

extern "C" {
// Declared without arguments, as C linkage goes by the name alone. The argument lists stand in the
// table below.
void dcopy_(), dswap_(), dscal_(), daxpy_(), drot_(), ddot_(), dsdot_(), dnrm2_(), dasum_(), drotm_();
void dgemv_(), dger_(), dgbmv_(), dsymv_(), dsbmv_(), dspmv_(), dtrmv_(), dtrsv_(), dtbmv_(), dtbsv_(),
    dtpmv_(), dtpsv_(), dsyr_(), dsyr2_(), dspr_(), dspr2_();
void dgemm_(), dsymm_(), dsyrk_(), dsyr2k_(), dtrmm_(), dtrsm_();
void jorv_blas_xdgemm(), jorv_blas_xdgemm_bdz();
}

namespace {

using Int = std::int64_t;

// --- operands and work ---

// `read` vectors are only read, `updated` ones written too.
template <int read, int updated>
void vectors(Problem& p) {
  // Traffic is counted in numbers, not bytes; the conversion to double comes first, as Traffic
  // holds fractions too.
  const double m = p.size.m;
  p.a = {p.size.m}, p.b = {p.size.m};
  p.traffic = {read * m, updated * m};
}

// Tells whether the elements of the matrix are only read or written too. The few numbers of the
// vectors are left out of the traffic.
enum Access { Read, Updated };
void matrix_and_vectors(Problem& p, Access access, Int rows, Int columns, double elements) {
  p.a = {rows, columns};
  // Both vectors get the longer length, so that one set-up serves either letter: with N a dgemv
  // reads n numbers and writes m, with T the reverse.
  p.b = p.c = {std::max(p.size.m, p.size.n)};
  p.traffic = access == Read ? Traffic{elements, 0} : Traffic{0, elements};
}
template <Access access>
void general(Problem& p) {
  // The leading 1.0 makes the product a double: 50000 x 50000 would overflow an int of 32 bits.
  matrix_and_vectors(p, access, p.size.m, p.size.n, 1.0 * p.size.m * p.size.n);
}
template <Access access>
void triangle(Problem& p) {
  // With its diagonal a triangle has m (m + 1) / 2 elements, 10 for m = 4. The storage is a full
  // square, which leaves room enough for the packed routines as well.
  matrix_and_vectors(p, access, p.size.m, p.size.m, 0.5 * p.size.m * (p.size.m + 1));
}
// k diagonals on each of `sides` sides of the main one.
template <int sides>
void band(Problem& p) {
  // For k = 3 that is 7 rows with both sides and 4 with one. Each column of the matrix is a column
  // here, and each diagonal a row.
  const Int rows = sides * p.size.k + 1;
  matrix_and_vectors(p, Read, rows, p.size.m, 1.0 * rows * p.size.m);
}
// A band or a packed triangle with 1 where it keeps its diagonal.
void triangular_band(Problem& p) {
  band<1>(p);
  // Fills the whole band, so the ones on the diagonal must come after it. The calls overwrite
  // their vector and nothing renews it, so the elements have to stay small beside that diagonal.
  fill_at_random(p.a.values, 1.0 / p.size.m);
  // Upper storage keeps the main diagonal in its last row, k, and lower storage in its first. With
  // k = 2 and ld = 3 the ones go to 2, 5, 8 or to 0, 3, 6.
  for (Int j = 0; j < p.size.m; ++j) p.a.values[j * p.a.ld + (p.letters[0] == 'U' ? p.size.k : 0)] = 1;
}
void packed_triangle(Problem& p) {
  triangle<Read>(p);
  fill_at_random(p.a.values, 1.0 / p.size.m);
  // In an upper triangle the diagonal ends its column, in a lower one it begins it. For m = 4 the
  // ones go to 0, 2, 5, 9 or to 0, 4, 7, 9.
  for (Int j = 0, at = 0; j < p.size.m; ++j) {
    p.a.values[at] = 1;
    at += p.letters[0] == 'U' ? j + 2 : p.size.m - j;
  }
}

// The shape is given as the product sees it; a transposed operand is stored with rows and columns
// exchanged.
Operand with_op(char letter, Int rows, Int columns) {
  return letter == 'N' ? Operand{rows, columns} : Operand{columns, rows};
}
void product(Problem& p) {
  const auto [m, n, k] = p.size;
  p.a = with_op(p.letters[0], m, k), p.b = with_op(p.letters[1], k, n), p.c = {m, n};
  // A multiplication and an addition for each of the m * n * k terms. For m = n = 1000 and k = 100
  // that is 2e8 flops, with 2e5 numbers read and 1e6 updated.
  p.flops = 2.0 * m * n * k;
  p.traffic = {1.0 * k * (m + n), 1.0 * m * n};
}
// A square matrix on one side of an m x n one; a triangle has one flop an element, a symmetric matrix two.
template <int flops>
void on_one_side(Problem& p) {
  const Int m = p.size.m, n = p.size.n, order = p.letters[0] == 'L' ? m : n;
  p.a = {order, order}, p.b = p.c = {m, n};
  p.flops = 1.0 * flops * m * n * order;
  // A symmetric product reads b and updates c. A triangular one works in b itself, so with one
  // flop the second term vanishes.
  p.traffic = {0.5 * order * order + (flops - 1.0) * m * n, 1.0 * m * n};
}
template <int factors>
void rank_update(Problem& p) {
  // Only one triangle of the n x n result is computed, which halves both the flops of a full
  // product and the numbers updated.
  const Int n = p.size.n, k = p.size.k;
  p.a = p.b = with_op(p.letters[1], n, k), p.c = {n, n};
  p.flops = 1.0 * factors * n * n * k;
  p.traffic = {1.0 * factors * n * k, 0.5 * n * n};
}

// --- calls ---

const double alpha = 1.0, beta = 1.0, minus = -1.0, c = 0.6, s = 0.8, rotation[5]{-1, c, -s, s, c};

// A kernel behind dgemm_, with the integers of the inside.
template <void (*kernel)()>
void inner_product(Problem& p) {
  // The kernel takes its integers by address and as Int, so the sizes are copied to locals that
  // live through the call.
  const Int m = p.size.m, n = p.size.n, k = p.size.k, lda = p.a.ld, ldb = p.b.ld, ldc = p.c.ld;
  by_address(kernel, &p.letters[0], &p.letters[1], &m, &n, &k, &alpha, p.a.values.data(), &lda,
             p.b.values.data(), &ldb, &beta, p.c.values.data(), &ldc);
}
// The loops take no letters, so the table offers only N and N for them.
void plain_product(Problem& p) {
  triple_loop(p.isa, p.size.m, p.size.n, p.size.k, p.a.values.data(), p.b.values.data(), p.c.values.data());
}

// The bare numbers without a leading dimension, which packed storage does not have.
#define PACKED p.a.values.data()

// clang-format off
const Family family{
    {"dcopy", {{}, vectors<1, 1>, CALL(dcopy, M, VECTOR(a), VECTOR(b))}},
    {"dswap", {{}, vectors<0, 2>, CALL(dswap, M, VECTOR(a), VECTOR(b))}},
    {"dscal", {{}, vectors<0, 1>, CALL(dscal, M, &minus, VECTOR(a))}},
    {"daxpy", {{}, vectors<1, 1>, CALL(daxpy, M, &c, VECTOR(a), VECTOR(b))}},
    {"drot",  {{}, vectors<0, 2>, CALL(drot, M, VECTOR(a), VECTOR(b), &c, &s)}},
    {"drotm", {{}, vectors<0, 2>, CALL(drotm, M, VECTOR(a), VECTOR(b), rotation)}},
    {"ddot",  {{}, vectors<2, 0>, CALL(ddot, M, VECTOR(a), VECTOR(b))}},
    {"dsdot", {{}, vectors<1, 0>, CALL(dsdot, M, VECTOR(a), VECTOR(b))}},
    {"dnrm2", {{}, vectors<1, 0>, CALL(dnrm2, M, VECTOR(a))}},
    {"dasum", {{}, vectors<1, 0>, CALL(dasum, M, VECTOR(a))}},

    {"dgemv", {{"NT"}, general<Read>,     CALL(dgemv, L(0), M, N, &alpha, MATRIX(a), VECTOR(b), &beta, VECTOR(c))}},
    {"dger",  {{},     general<Updated>,  CALL(dger, M, N, &alpha, VECTOR(b), VECTOR(c), MATRIX(a))}},
    {"dgbmv", {{"NT"}, band<2>,           CALL(dgbmv, L(0), M, M, K, K, &alpha, MATRIX(a), VECTOR(b), &beta, VECTOR(c))}},
    {"dsymv", {{"UL"}, triangle<Read>,    CALL(dsymv, L(0), M, &alpha, MATRIX(a), VECTOR(b), &beta, VECTOR(c))}},
    {"dsbmv", {{"UL"}, band<1>,           CALL(dsbmv, L(0), M, K, &alpha, MATRIX(a), VECTOR(b), &beta, VECTOR(c))}},
    {"dspmv", {{"UL"}, triangle<Read>,    CALL(dspmv, L(0), M, &alpha, PACKED, VECTOR(b), &beta, VECTOR(c))}},
    {"dsyr",  {{"UL"}, triangle<Updated>, CALL(dsyr, L(0), M, &alpha, VECTOR(b), MATRIX(a))}},
    {"dsyr2", {{"UL"}, triangle<Updated>, CALL(dsyr2, L(0), M, &alpha, VECTOR(b), VECTOR(c), MATRIX(a))}},
    {"dspr",  {{"UL"}, triangle<Updated>, CALL(dspr, L(0), M, &alpha, VECTOR(b), PACKED)}},
    {"dspr2", {{"UL"}, triangle<Updated>, CALL(dspr2, L(0), M, &alpha, VECTOR(b), VECTOR(c), PACKED)}},
    {"dtrmv", {{"UL", "NT", "NU"}, triangle<Read>,  CALL(dtrmv, L(0), L(1), L(2), M, MATRIX(a), VECTOR(b))}},
    {"dtrsv", {{"UL", "NT", "NU"}, triangle<Read>,  CALL(dtrsv, L(0), L(1), L(2), M, MATRIX(a), VECTOR(b))}},
    {"dtbmv", {{"UL", "NT", "NU"}, triangular_band, CALL(dtbmv, L(0), L(1), L(2), M, K, MATRIX(a), VECTOR(b))}},
    {"dtbsv", {{"UL", "NT", "NU"}, triangular_band, CALL(dtbsv, L(0), L(1), L(2), M, K, MATRIX(a), VECTOR(b))}},
    {"dtpmv", {{"UL", "NT", "NU"}, packed_triangle, CALL(dtpmv, L(0), L(1), L(2), M, PACKED, VECTOR(b))}},
    {"dtpsv", {{"UL", "NT", "NU"}, packed_triangle, CALL(dtpsv, L(0), L(1), L(2), M, PACKED, VECTOR(b))}},

    {"dgemm",  {{"NT", "NT"}, product,        CALL(dgemm, L(0), L(1), M, N, K, &alpha, MATRIX(a), MATRIX(b), &beta, MATRIX(c))}},
    {"dsymm",  {{"LR", "UL"}, on_one_side<2>, CALL(dsymm, L(0), L(1), M, N, &alpha, MATRIX(a), MATRIX(b), &beta, MATRIX(c))}},
    {"dsyrk",  {{"UL", "NT"}, rank_update<1>, CALL(dsyrk, L(0), L(1), N, K, &alpha, MATRIX(a), &beta, MATRIX(c))}},
    {"dsyr2k", {{"UL", "NT"}, rank_update<2>, CALL(dsyr2k, L(0), L(1), N, K, &alpha, MATRIX(a), MATRIX(b), &beta, MATRIX(c))}},
    {"dtrmm",  {{"LR", "UL", "NT", "NU"}, on_one_side<1>, CALL(dtrmm, L(0), L(1), L(2), L(3), M, N, &alpha, MATRIX(a), MATRIX(b))}},
    {"dtrsm",  {{"LR", "UL", "NT", "NU"}, on_one_side<1>, CALL(dtrsm, L(0), L(1), L(2), L(3), M, N, &alpha, MATRIX(a), MATRIX(b))}},

    // To compare dgemm with: its kernel alone, the fused variant of it, and what a compiler makes of three loops.
    {"xdgemm",     {{"NT", "NT"}, product, inner_product<jorv_blas_xdgemm>}},
    {"xdgemm_bdz", {{"NT", "NT"}, product, inner_product<jorv_blas_xdgemm_bdz>}},
    {"loops",      {{"N", "N"},   product, plain_product}},
};
// clang-format on

}  // namespace
