/*
 * Solves A X = B: factors A in place, then overwrites B with X; a nonzero factorization result
 * leaves B alone.
 */
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {

Info dgesv(idx n, idx nrhs, DMat a, Array<idx> ipiv, DMat b) {
  if (Info bad = first_wrong("DGESV ", {size(n, 1), size(nrhs, 2), holds(a, n, 4), holds(b, n, 7)}))
    return bad;
  if (Info failed = ao_dgetrf(n, n, a, ipiv)) return failed;
  return dgetrs('N', n, nrhs, a, ipiv, b);
}

}  // namespace lapack
