// The sixteen workers that run a whole LAPACK routine. The last handle of each is INFO.
#include <algorithm>

#include "worker.hpp"

extern "C" void dpotrf_(), dgetrf_(), dgeqrf_(), dgeqlf_(), dgelqf_(), dormqr_(), dormql_(), dorgqr_(),
    dsytrd_(), dsygst_(), dsyevd_(), dgehrd_(), dorghr_(), dgeev_(), dgebrd_(), dgesvd_();

namespace coprocessor {
namespace {

using std::int64_t;

template <class... Arguments>
void solve(const Task& t, void (*routine)(), const Arguments&... arguments) {
  // The routines write a 32-bit INFO, the host reads 64 bits. It is passed on whatever its value,
  // so a failed factorization is an answer and not a violation.
  int info;
  fortran::call(routine, arguments..., &info);
  *t.array<int64_t>(int(t.handles.size()) - 1, 1) = info;
}

// LAPACK writes the best size to the first element even when lwork is -1, a query. The maximum
// leaves room for it and keeps -1 from being refused as a negative count.
double* work(const Task& t, int handle, int length) { return t.array(handle, std::max(length, 1)); }

// Letters go on as they came: the routine judges them.
char option(const Task& t, int byte) { return t.at<char>(byte); }

const Worker potrf("jorv_lapack_ao_dpotrf_card", 24, 2, [](const Task& t) {
  const int n = t.integer(8), lda = t.integer(16);
  solve(t, dpotrf_, option(t, 0), n, t.matrix(0, n, n, lda), lda);
});

const Worker getrf("jorv_lapack_ao_dgetrf_card", 24, 3, [](const Task& t) {
  const int m = t.integer(0), n = t.integer(8), lda = t.integer(16);
  // The routine writes 32-bit pivots, min(m, n) of them, which are widened into the host's array
  // afterwards. That array must have room for m, so for m = 5 and n = 3 the last two entries stay
  // as they were.
  std::vector<int> pivots(std::min(m, n));
  solve(t, dgetrf_, m, n, t.matrix(0, m, n, lda), lda, pivots);
  std::ranges::copy(pivots, t.array<int64_t>(1, m));
});

template <void (*routine)()>
void orthogonal(const Task& t) {
  // The factors of the reflectors are min(m, n) in number, but the buffer must hold m.
  const int m = t.integer(0), n = t.integer(8), lda = t.integer(16), lwork = t.integer(24);
  solve(t, routine, m, n, t.matrix(0, m, n, lda), lda, t.array(1, m), work(t, 2, lwork), lwork);
}
const Worker geqrf("jorv_lapack_ao_dgeqrf_card", 32, 4, orthogonal<dgeqrf_>);
const Worker geqlf("jorv_lapack_ao_dgeqlf_card", 32, 4, orthogonal<dgeqlf_>);
const Worker gelqf("jorv_lapack_ao_dgelqf_card", 32, 4, orthogonal<dgelqf_>);

template <void (*routine)()>
void product(const Task& t) {
  // A has m rows when Q stands on the left and n when on the right. Asking for lda full rows
  // covers both without looking at the side, which is still unjudged here.
  const int m = t.integer(8), n = t.integer(16), k = t.integer(24);
  const int lda = t.integer(32), ldc = t.integer(40), lwork = t.integer(48);
  solve(t, routine, option(t, 0), option(t, 1), m, n, k, t.matrix(0, lda, k, lda), lda, t.array(1, k),
        t.matrix(2, m, n, ldc), ldc, work(t, 3, lwork), lwork);
}
const Worker ormqr("jorv_lapack_ao_dormqr_card", 56, 5, product<dormqr_>);
const Worker ormql("jorv_lapack_ao_dormql_card", 56, 5, product<dormql_>);

const Worker orgqr("jorv_lapack_ao_dorgqr_card", 40, 4, [](const Task& t) {
  // The k reflectors come in the first columns of A, and the m by n matrix Q replaces them, so the
  // check covers n columns and not k.
  const int m = t.integer(0), n = t.integer(8), k = t.integer(16), lda = t.integer(24), lwork = t.integer(32);
  solve(t, dorgqr_, m, n, k, t.matrix(0, m, n, lda), lda, t.array(1, k), work(t, 2, lwork), lwork);
});

const Worker sytrd("jorv_lapack_ao_dsytrd_card", 32, 6, [](const Task& t) {
  // n must be at least 1, since the off-diagonal and the reflectors' factors have n - 1 elements
  // and a negative count is refused.
  const int n = t.integer(8), lda = t.integer(16), lwork = t.integer(24);
  solve(t, dsytrd_, option(t, 0), n, t.matrix(0, n, n, lda), lda, t.array(1, n), t.array(2, n - 1),
        t.array(3, n - 1), work(t, 4, lwork), lwork);
});

const Worker sygst("jorv_lapack_ao_dsygst_card", 40, 3, [](const Task& t) {
  // The problem type is a 64-bit number at byte 0, which moves the triangle's letter to byte 8. B
  // is the Cholesky factor, as dpotrf leaves it.
  const int n = t.integer(16), lda = t.integer(24), ldb = t.integer(32);
  solve(t, dsygst_, t.integer(0), option(t, 8), n, t.matrix(0, n, n, lda), lda, t.matrix(1, n, n, ldb), ldb);
});

const Worker syevd("jorv_lapack_ao_dsyevd_card", 40, 5, [](const Task& t) {
  const int n = t.integer(8), lda = t.integer(16), lwork = t.integer(24), liwork = t.integer(32);
  // The integer workspace is a local one, as the host's has 64-bit elements. It is copied back
  // because its first element tells the best liwork, also in a query with liwork = -1, where its
  // length is 1.
  std::vector<int> iwork(std::max(liwork, 1));
  solve(t, dsyevd_, option(t, 0), option(t, 1), n, t.matrix(0, n, n, lda), lda, t.array(1, n),
        work(t, 2, lwork), lwork, iwork, liwork);
  std::ranges::copy(iwork, t.array<int64_t>(3, iwork.size()));
});

template <void (*routine)()>
void hessenberg(const Task& t) {
  // Bytes 8 and 16 hold the range of rows and columns, counted from 1, that the reduction works
  // on. As in the tridiagonal case, n - 1 factors make n = 0 a violation.
  const int n = t.integer(0), lda = t.integer(24), lwork = t.integer(32);
  solve(t, routine, n, t.integer(8), t.integer(16), t.matrix(0, n, n, lda), lda, t.array(1, n - 1),
        work(t, 2, lwork), lwork);
}
const Worker gehrd("jorv_lapack_ao_dgehrd_card", 40, 4, hessenberg<dgehrd_>);
const Worker orghr("jorv_lapack_ao_dorghr_card", 40, 4, hessenberg<dorghr_>);

const Worker geev("jorv_lapack_ao_dgeev_card", 48, 7, [](const Task& t) {
  // Both arrays of eigenvectors are checked at their full leading dimension times n, even if the
  // options ask for no vectors, so the host must send buffers of that size.
  const int n = t.integer(8), lda = t.integer(16), ldvl = t.integer(24), ldvr = t.integer(32),
            lwork = t.integer(40);
  solve(t, dgeev_, option(t, 0), option(t, 1), n, t.matrix(0, n, n, lda), lda, t.array(1, n), t.array(2, n),
        t.matrix(3, ldvl, n, ldvl), ldvl, t.matrix(4, ldvr, n, ldvr), ldvr, work(t, 5, lwork), lwork);
});

const Worker gebrd("jorv_lapack_ao_dgebrd_card", 32, 7, [](const Task& t) {
  const int m = t.integer(0), n = t.integer(8), lda = t.integer(16), lwork = t.integer(24);
  // The diagonals and the two sets of factors have at most min(m, n) elements; each buffer must
  // hold m.
  solve(t, dgebrd_, m, n, t.matrix(0, m, n, lda), lda, t.array(1, m), t.array(2, m), t.array(3, m),
        t.array(4, m), work(t, 5, lwork), lwork);
});

const Worker gesvd("jorv_lapack_ao_dgesvd_card", 56, 6, [](const Task& t) {
  // U is checked with m columns, also for options that write fewer, and the singular values with m
  // elements, though there are min(m, n).
  const int m = t.integer(8), n = t.integer(16), lda = t.integer(24);
  const int ldu = t.integer(32), ldvt = t.integer(40), lwork = t.integer(48);
  solve(t, dgesvd_, option(t, 0), option(t, 1), m, n, t.matrix(0, m, n, lda), lda, t.array(1, m),
        t.matrix(2, ldu, m, ldu), ldu, t.matrix(3, ldvt, n, ldvt), ldvt, work(t, 4, lwork), lwork);
});

}  // namespace
}  // namespace coprocessor
