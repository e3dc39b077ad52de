/*
 * Gives the LU routines, their solvers and their scaling outer names. dgetrf and dgetf2 are
 * checked by functions from here before the public form calls them; the other public routines with
 * an INFO, except dgetc2, are asked to check themselves. dgetf2 has its lines written singly, as
 * it gets no ao name.
 */
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/base/panel_queue.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/lu/complete.hpp"
#include "lapack/kernel/lu/equilibration.hpp"

namespace lapack {

// The pivots are not looked at, but the parameter must stay: checker and routine are called with
// the same list of pointers.
static Info errchk_dgetrf(idx m, idx n, DMat a, Array<idx>) {
  return first_wrong("DGETRF", {size(m, 1), size(n, 2), holds(a, m, 4)}, cdecl_xerbla);
}
static Info errchk_dgetf2(idx m, idx n, DMat a, Array<idx>) {
  return first_wrong("DGETF2", {size(m, 1), size(n, 2), holds(a, m, 4)}, cdecl_xerbla);
}

}  // namespace lapack

// A 5 by 3 matrix has min(5, 3) = 3 pivots to hand back.
CHECKED(dgetrf, DGETRF, 6, Progress, ao_dgetrf, OUT(5, min(a[1], a[2])))
PUBLIC(dgetf2, DGETF2, 6, None, lapack::errchk_dgetf2, lapack::dgetf2, OUT(5, min(a[1], a[2])))
INTERNAL(dgetf2, 6)
CHECKER(dgetf2, 6)
INTERNAL(xdgetrf, 6)
INTERNAL(dgetrf_local, 8)
INTERNAL(dgetrf_ib, 8)
INTERNAL(dag1d_init, 6)
INTERNAL(dag1d_task_init, 3)
INTERNAL(dag1d_task_commit, 3)
INTERNAL(dag1d_task_commit_assign, 3)
INTERNAL(dag1d_task_query, 5)

LAPACK(dlaswp, DLASWP, 7,
       IN(6, a[7] > 0 ? a[4] + (a[5] - a[4]) * a[7] : 1 + (1 - a[5]) * a[7], a[4] <= a[5] && a[7] != 0))
INTERNAL(xdlaswp, 7)
LAPACK(dgetrs, DGETRS, 9, IN(6, a[2]))
LAPACK(dgetri, DGETRI, 7, IN(4, a[1], a[6] != -1))
LAPACK(dgesv, DGESV, 8, OUT(5, a[1]))
LAPACK(dgerfs, DGERFS, 17, IN(8, a[2]), WORK(16, a[2]))
LAPACK(dgesvx, DGESVX, 22, PIVOTS(9, a[3]), WORK(21, a[3]))

LAPACK(dgeequ, DGEEQU, 10)
LAPACK(dgeequb, DGEEQUB, 10)
LAPACK(dlaqge, DLAQGE, 10)
PER_SET(small, dgetc2, 6)
PER_PROCESSOR(dgetc2, DGETC2, 6, OUT(4, a[1]), OUT(5, a[1]))
LAPACK(dgesc2, DGESC2, 7, IN(5, a[1]), IN(6, a[1]))
