// The reduction to Hessenberg form by blocks of reflectors. A panel's reflectors make Q = I - V T V', and
// with Y = A V T the matrix becomes Q' (A - Y V'). Each column of the panel is brought up to date only when
// its turn comes, but its column of Y needs a product with the whole trailing matrix: the memory's speed
// bounds that.
#include <algorithm>
#include <utility>

#include "blas/blas.hpp"
#include "lapack/base/work_area.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/reflectors/block.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

// Reduces a panel, and makes the rows from `top` on of Y.
void reduce_panel(idx n, idx k, idx nb, DMat a, DArray tau, DMat t, DMat y, idx top) {
  const idx rows = n - top + 1;
  const CMat v = a.from(k + 1, 1);
  const auto gemv = outgrows_one_core(rows, n - k) ? blas::dgemv : blas::xdgemv.call;
  double beta = 0;  // of the reflector before, whose 1 stands in its place meanwhile
  for (idx i = 1; i <= nb; ++i) {
    const idx done = i - 1, length = n - k - done;
    const DVec head = a.down(k + 1, i), x = a.down(k + i, i), w = t.down(1, nb);
    const CMat tails = a.from(k + i, 1);
    if (done > 0) {
      blas::xdgemv(NoTrans, rows, done, -1, y.from(top, 1), a.right(k + done, 1), 1, a.down(top, i));
      // The column := Q' times the column, with w = T' V' times it.
      blas::xdcopy(done, head, w);
      blas::xdtrmv(Lower, Trans, Unit, done, v, w);
      blas::xdgemv(Trans, length, done, 1, tails, x, 1, w);
      blas::xdtrmv(Upper, Trans, NonUnit, done, t, w);
      blas::xdgemv(NoTrans, length, done, -1, tails, w, 1, x);
      blas::xdtrmv(Lower, NoTrans, Unit, done, v, w);
      blas::xdaxpy(done, -1, w, head);
      a(k + done, done) = beta;
    }
    dlarfg(length, x(1), a.down(min(k + i + 1, n), i), tau(i));
    beta = std::exchange(x(1), 1);

    const DVec y_column = y.down(top, i), t_column = t.down(1, i);
    gemv(NoTrans, rows, length, 1, a.from(top, i + 1), x, 0, y_column);
    if (done > 0) {
      blas::xdgemv(Trans, length, done, 1, tails, x, 0, t_column);
      blas::xdgemv(NoTrans, rows, done, -1, y.from(top, 1), t_column, 1, y_column);
      blas::dscal(done, -tau(i), t_column);
      blas::xdtrmv(Upper, NoTrans, NonUnit, done, t, t_column);
    }
    blas::dscal(rows, tau(i), y_column);
    t(i, i) = tau(i);
  }
  a(k + nb, nb) = beta;
}

// Reduces nb columns from column i on, and transforms the rest of A.
void reduce_block(idx n, idx i, idx ihi, idx nb, DMat a, DArray tau, DMat t, DMat y) {
  const DMat v = a.from(i + 1, i);
  dlahr2(ihi, i, nb, a.from(1, i), tau.from(i), t, y);
  const double beta = std::exchange(v(nb, nb), 1);
  const Products products{.alone = !outgrows_one_core(n, n - i)};
  products.gemm(NoTrans, Trans, ihi, ihi - i - nb + 1, nb, -1, y, v.from(nb, 1), 1, a.from(1, i + nb));
  v(nb, nb) = beta;
  blas::xdtrmm(Right, Lower, Trans, Unit, i, nb - 1, 1, v, y);
  for (idx j = 1; j < nb; ++j) blas::xdaxpy(i, -1, y.down(1, j), a.down(1, i + j));
  apply_block(Left, Trans, {QR, ihi - i, nb, v}, t, n - i - nb + 1, a.from(i + 1, i + nb), y, products);
}

}  // namespace

void dlahrd(idx n, idx k, idx nb, DMat a, DArray tau, DMat t, DMat y) {
  if (n > 1 && nb > 0) reduce_panel(n, k, nb, a, tau, t, y, 1);
}

void dlahr2(idx n, idx k, idx nb, DMat a, DArray tau, DMat t, DMat y) {
  if (n <= 1 || nb < 1) return;
  reduce_panel(n, k, nb, a, tau, t, y, k + 1);
  if (k < 1) return;
  xdlacpy('A', k, nb, a.from(1, 2), y);
  blas::xdtrmm(Right, Lower, NoTrans, Unit, k, nb, 1, a.from(k + 1, 1), y);
  Products{.alone = !outgrows_one_core(n, n - k)}.gemm(NoTrans, NoTrans, k, nb, n - k - nb, 1,
                                                       a.from(1, nb + 2), a.from(k + nb + 1, 1), 1, y);
  blas::xdtrmm(Right, Upper, NoTrans, NonUnit, k, nb, 1, t, y);
}

Info dgehd2(idx n, idx ilo, idx ihi, DMat a, DArray tau, DArray work) {
  if (Info bad = first_wrong("DGEHD2", {size(n, 1), between(ilo, 1, max<idx>(1, n), 2),
                                        between(ihi, min(ilo, n), n, 3), holds(a, n, 5)}))
    return bad;
  for (idx i = ilo; i < ihi; ++i) {
    const DVec v = a.down(i + 1, i);
    dlarfg(ihi - i, v(1), a.down(min(i + 2, n), i), tau(i));
    const double beta = std::exchange(v(1), 1);
    dlarf(Right, ihi, ihi - i, v, tau(i), a.from(1, i + 1), work);
    dlarf(Left, ihi - i, n - i, v, tau(i), a.from(i + 1, i + 1), work);
    v(1) = beta;
  }
  return 0;
}

Info dgehrd(idx n, idx ilo, idx ihi, DMat a, DArray tau, DArray work, idx lwork) {
  const auto tuning = [&](Ask ask) { return ilaenv(ask, "DGEHRD", ' ', n, ilo, ihi, -1); };
  const idx nb = min<idx>(64, tuning(BlockSize)), order = ihi - ilo + 1;
  if (lwork == -1) return work(1) = double(max<idx>(1, n * nb)), 0;
  for (idx i = 1; i < n; ++i)
    if (i < ilo || i >= ihi) tau(i) = 0;
  const idx crossover = max(nb, tuning(Crossover));
  const bool blocks = nb > 1 && crossover < order;
  idx i = ilo;
  if (blocks)
    if (WorkArea memory{(nb + n) * nb, work, lwork}) {
      const DMat t{memory.take(nb * nb), nb}, y{memory.take(n * nb), n};
      for (; i < ihi - crossover; i += nb) reduce_block(n, i, ihi, nb, a, tau, t, y);
    }
  if (order > 1) dgehd2(n, i, ihi, a, tau, work);
  work(1) = blocks ? double(n * nb) : 1;
  return 0;
}

}  // namespace lapack
