#include "lapack/kernel/cholesky/factorization.hpp"

#include "blas/blas.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "lapack_ps/cholesky.hpp"

namespace lapack {

idx CholeskyBlocks::factor(idx n, DMat diagonal) const {
  if (n <= ps::cholesky_leaf) return factor_leaf(n, diagonal);
  const idx half = round_up(n / 2, 8), rest = n - half;
  const DMat below = at(diagonal, half + 1, 1), last = diagonal.from(half + 1, half + 1);
  if (const idx failed = factor(half, diagonal)) return failed;
  solve(rest, half, diagonal, below);
  update(rest, half, below, last);
  const idx failed = factor(rest, last);
  return failed > 0 ? half + failed : 0;
}

idx CholeskyBlocks::factor_leaf(idx n, DMat diagonal) const {
  idx failed = 0;
  if (uplo == Upper) ps::dpotrf_u_small(uplo, n, diagonal, failed);
  else ps::dpotrf_l_small(uplo, n, diagonal, failed);
  return failed;
}

void CholeskyBlocks::solve(idx m, idx n, CMat diagonal, DMat c) const {
  if (m <= 0 || n <= 0) return;
  const auto trsm = worker.shares(m, n, n / 2) ? blas::dtrsm : blas::xdtrsm.call;
  if (uplo == Lower) trsm(Right, Lower, Trans, NonUnit, m, n, 1, diagonal, c);
  else trsm(Left, Upper, Trans, NonUnit, n, m, 1, diagonal, c);
}

void CholeskyBlocks::update(idx m, idx n, idx k, CMat x, CMat y, DMat c) const {
  if (m <= 0 || n <= 0 || k <= 0) return;
  if (uplo == Lower) worker.gemm(NoTrans, Trans, m, n, k, -1, x, y, 1, c);
  else worker.gemm(Trans, NoTrans, n, m, k, -1, y, x, 1, c);
}

void CholeskyBlocks::update(idx n, idx k, CMat x, DMat c) const {
  if (n <= 0 || k <= 0) return;
  const auto syrk = worker.shares(n, n / 2, k) ? blas::dsyrk : blas::xdsyrk.call;
  syrk(uplo, uplo == Lower ? NoTrans : Trans, n, k, -1, x, 1, c);
}

CholeskyFactorization::CholeskyFactorization(Uplo uplo, DMat a, idx offset)
    : uplo_(uplo), a_(a), progress_(Progress::when_told("DPOTRF", offset)) {}

DMat CholeskyFactorization::block(Span rows, Span columns) const {
  return CholeskyBlocks{uplo_, {}}.at(a_, rows.from + 1, columns.from + 1);
}

bool CholeskyFactorization::factor(Span whole, Worker worker) {
  const idx nb = ilaenv(BlockSize, "DPOTRF", uplo_, whole.n);
  if (nb <= 1 || nb >= whole.n) {
    const bool positive = factor_silently(whole);
    if (!progress_.tell(whole.end(), worker.thread)) stopped_ = true;
    return positive && !stopped_;
  }
  for (const Span panel : Steps{whole, nb})
    if (!advance(whole, panel, worker)) return false;
  return true;
}

bool CholeskyFactorization::factor_silently(Span leaf) {
  const idx failed = CholeskyBlocks{uplo_, {}}.factor(leaf.n, block(leaf, leaf));
  if (failed > 0) failed_ = leaf.from + failed;
  return failed == 0;
}

bool CholeskyFactorization::advance(Span whole, Span panel, Worker worker) {
  const Span before{whole.from, panel.from - whole.from}, below{panel.end(), whole.end() - panel.end()};
  update(panel, panel, before, worker);
  if (!factor(panel, worker)) return false;
  update(below, panel, before, worker);
  solve(below, panel, worker);
  return true;
}

void CholeskyFactorization::solve(Span rows, Span columns, Worker worker) const {
  CholeskyBlocks{uplo_, worker}.solve(rows.n, columns.n, block(columns, columns), block(rows, columns));
}

void CholeskyFactorization::update(Span rows, Span columns, Span panel, Worker worker) const {
  const CholeskyBlocks blocks{uplo_, worker};
  if (rows.from == columns.from) blocks.update(rows.n, panel.n, block(rows, panel), block(rows, rows));
  else
    blocks.update(rows.n, columns.n, panel.n, block(rows, panel), block(columns, panel),
                  block(rows, columns));
}

}  // namespace lapack
