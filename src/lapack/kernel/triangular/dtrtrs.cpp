#include "lapack/kernel/triangular/storage.hpp"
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
  const FullTriangle t(as<Uplo>(uplo), as<Diag>(diag), n, a);
  if (const idx zero = first_zero(t)) return zero;
  blas::dtrsm(Left, t.uplo, as<Op>(trans), t.diag, n, nrhs, 1, a, b);
  return 0;
}

}  // namespace lapack
