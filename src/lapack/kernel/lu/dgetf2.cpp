#include <cmath>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/machine.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {

Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (Info bad = first_wrong("DGETF2", {{m < 0, 1}, {n < 0, 2}, {a.ld < max(1, m), 4}}, cdecl_xerbla))
    return bad;
  idx zero = 0;
  for (idx j = 1; j <= min(m, n); ++j) {  // column j has its updates from the columns before it
    const idx pivot = j - 1 + blas::idamax(m - j + 1, a.down(j, j));
    ipiv(j) = pivot;
    if (a(pivot, j) != 0) {
      if (pivot != j) blas::xdswap(n, a.right(j, 1), a.right(pivot, 1));
      if (std::abs(a(j, j)) >= dlamch('S')) blas::dscal(m - j, 1 / a(j, j), a.down(j + 1, j));
      else
        for (idx i = j + 1; i <= m; ++i) a(i, j) /= a(j, j);
    } else if (zero == 0) {
      zero = j;
    }
    // Row j of U, and the next column.
    blas::xdgemv(Trans, j - 1, n - j, -1, a.from(1, j + 1), a.right(j, 1), 1, a.right(j, j + 1));
    if (j < min(m, n))
      blas::xdgemv(NoTrans, m - j, j, -1, a.from(j + 1, 1), a.down(1, j + 1), 1, a.down(j + 1, j + 1));
  }
  return zero;
}

}  // namespace lapack
