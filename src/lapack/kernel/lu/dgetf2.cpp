/*
 * Checks the arguments, returns 0 for an empty matrix, and otherwise has factor do the work in
 * silent mode.
 */
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/lu/panel.hpp"

namespace lapack {

Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (Info bad = first_wrong("DGETF2", {{m < 0, 1}, {n < 0, 2}, {a.ld < max(1, m), 4}}, cdecl_xerbla))
    return bad;
  return m == 0 || n == 0 ? Info(0) : factor(m, n, a, ipiv, {.silent = true});
}

}  // namespace lapack
