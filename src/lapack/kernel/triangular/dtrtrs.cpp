#include "base/letters.hpp"
#include "blas/blas.hpp"
#include "lapack/kernel/triangular/triangular.hpp"

namespace lapack {

Info dtrtrs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, DMat b) {
  if (Info bad = first_wrong("DTRTRS", {{!is_any(uplo, letters<Uplo>), 1},
                                        {!is_any(trans, letters<Op>), 2},
                                        {!is_any(diag, letters<Diag>), 3},
                                        {n < 0, 4},
                                        {nrhs < 0, 5},
                                        {a.ld < max(1, n), 7},
                                        {b.ld < max(1, n), 9}}))
    return bad;
  if (is(diag, 'N'))
    for (idx i = 1; i <= n; ++i)
      if (a(i, i) == 0) return i;
  blas::dtrsm(Left, as<Uplo>(uplo), as<Op>(trans), as<Diag>(diag), n, nrhs, 1, a, b);
  return 0;
}

}  // namespace lapack
