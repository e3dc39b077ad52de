#include "blas/blas.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

bool stop_at(idx thread, idx step) {
  const auto number = std::int32_t(thread), column = std::int32_t(step);
  return serv::progress(&number, &column, "DGETRF", 6) != 0;
}

// Factors a matrix with `offset` columns of a larger one to its left.
Info factor(idx m, idx n, DMat a, Array<idx> ipiv, idx thread, idx offset) {
  const idx steps = min(m, n), nb = ilaenv(BlockSize, "DGETRF", 'S', m, n);
  if (nb <= 1 || nb >= steps) {
    const Info zero = dgetf2(m, n, a, ipiv);
    return stop_at(thread, offset + n) ? Info(stopped) : zero;
  }
  idx zero = 0;
  for (idx j = 1; j <= steps; j += nb) {
    const idx jb = min(steps - j + 1, nb), next = j + jb, right = n - next + 1;
    const Info panel = factor(m - j + 1, jb, a.from(j, j), ipiv.from(j), thread, offset + j - 1);
    if (panel == stopped) return stopped;
    if (zero == 0 && panel > 0) zero = panel + j - 1;
    for (idx i = j; i < next; ++i) ipiv(i) += j - 1;
    if (right == 0) break;
    dlaswp(right, a.from(1, next), j, next - 1, ipiv);
    blas::dtrsm(Left, Lower, NoTrans, Unit, jb, right, 1, a.from(j, j), a.from(j, next));
    blas::dgemm(NoTrans, NoTrans, m - next + 1, right, jb, -1, a.from(next, j), a.from(j, next), 1,
                a.from(next, next));
  }
  for (idx j = 1; j + nb <= steps; j += nb) dlaswp(nb, a.from(1, j), j + nb, steps, ipiv);
  return zero;
}

}  // namespace

Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (Info bad = first_wrong("DGETRF", {{m < 0, 1}, {n < 0, 2}, {a.ld < max(1, m), 4}}, cdecl_xerbla))
    return bad;
  if (m == 0 || n == 0) return 0;
  return factor(m, n, a, ipiv, 0, 0);
}

}  // namespace lapack
