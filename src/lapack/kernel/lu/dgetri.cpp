#include "blas/blas.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/scratch.hpp"

namespace lapack {

Info dgetri(idx n, DMat a, Array<const idx> ipiv, DArray work, idx lwork) {
  const idx parts = serv::get_max_threads();
  idx nb = ilaenv_getri(BlockSize, "DGETRI", ' ', n, parts);
  work(1) = double(max<idx>(1, n * nb));
  const bool query = lwork == -1;
  if (Info bad = first_wrong("DGETRI", {size(n, 1), holds(a, n, 3), enough(lwork, max(1, n), 6)})) return bad;
  if (query || n == 0) return 0;
  if (Info singular = dtrtri('U', 'N', n, a)) return singular;

  // inv(A) L = inv(U), solved for blocks of columns from the last one on. A short WORK, such as older
  // programs give, is replaced if there is memory. Up to order 6 its narrow blocks are as fast.
  const idx best = nb < n ? n * nb : n;
  nb = min(nb, n);
  const Scratch<double> own(n > 6 && lwork < n * nb ? n * nb : 0);
  if (!own) nb = min(nb, lwork / n);
  const DMat l{own ? own.get() : work.p, n};
  const auto multiply = n >= inverse_worth_parts ? blas::dgemm : blas::xdgemm.call;
  const auto solve = n >= inverse_worth_parts ? blas::dtrsm : blas::xdtrsm.call;
  for (idx j = (n - 1) / nb * nb + 1; j >= 1; j -= nb) {
    const idx jb = min(nb, n - j + 1), right = j + jb;
    for (idx k = 1; k <= jb; ++k)
      for (idx i = j + k; i <= n; ++i) {
        l(i, k) = a(i, j + k - 1);
        a(i, j + k - 1) = 0;
      }
    if (right <= n)
      multiply(NoTrans, NoTrans, n, jb, n - right + 1, -1, a.from(1, right), l.from(right, 1), 1,
               a.from(1, j));
    if (jb > 1) solve(Right, Lower, NoTrans, Unit, n, jb, 1, l.from(j, 1), a.from(1, j));
  }
  for (idx j = n - 1; j >= 1; --j)
    if (ipiv(j) != j) blas::xdswap(n, a.down(1, j), a.down(1, ipiv(j)));
  work(1) = double(best);
  return 0;
}

}  // namespace lapack
