#include "lapack/kernel/lu/lu.hpp"

namespace lapack {

Info dgesv(idx n, idx nrhs, DMat a, Array<idx> ipiv, DMat b) {
  if (Info bad =
          first_wrong("DGESV ", {{n < 0, 1}, {nrhs < 0, 2}, {a.ld < max(1, n), 4}, {b.ld < max(1, n), 7}}))
    return bad;
  if (Info failed = ao_dgetrf(n, n, a, ipiv)) return failed;
  return dgetrs('N', n, nrhs, a, ipiv, b);
}

}  // namespace lapack
