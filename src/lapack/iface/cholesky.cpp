/*
 * Gives the Cholesky routines for full, packed and band matrices their outer names, mostly by
 * table lines alone. dpotrf has its arguments checked by a function apart, errchk_dpotrf, which
 * must be declared before its line. Its public and ao names lead to ao_dpotrf, its plain inner
 * name to dpotrf itself. Where a line describes integer arrays, the public form works on 64-bit
 * copies of them, while the inner names pass the caller's pointers through.
 */
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/cholesky/tile_table.hpp"
#include "lapack_ps/cholesky.hpp"

namespace lapack {

// The numbers are argument positions: A and LDA stand at 3 and 4, so a matrix that cannot hold n
// rows counts as argument 4.
static Info errchk_dpotrf(char uplo, idx n, DMat a) {
  return first_wrong("DPOTRF", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)}, cdecl_xerbla);
}

}  // namespace lapack

// Progress makes a run that the host stops end with INFO = 0.
CHECKED(dpotrf, DPOTRF, 5, Progress, ao_dpotrf)
LAPACK(dpotf2, DPOTF2, 5)
INTERNAL(xdpotrf, 5)
INTERNAL(dpotrf_local, 7)
PER_SET(cholesky, dpotrf_u_small, 5)
PER_SET(cholesky, dpotrf_l_small, 5)
INTERNAL(dag1st_dagdatasize, 1)
INTERNAL(dag1st_init, 3)
INTERNAL(dag1st_maxtiles, 1)
INTERNAL(dag1st_maxtilesreduce, 1)
INTERNAL(dag1st_tilecheck, 3)
INTERNAL(dag1st_tilec, 3)
INTERNAL(dag1st_getstageamnt, 3)
INTERNAL(dag1st_tilefinished, 3)
INTERNAL(dag1st_gettiles, 5)
INTERNAL(dag1st_gettilesinit, 6)
INTERNAL(dag1st_committiles, 5)
INTERNAL(dag1st_gettile, 4)
INTERNAL(dag1st_gettileinit, 5)
INTERNAL(dag1st_committile, 4)
INTERNAL(dag1st_threadexit, 2)
LAPACK(dpstrf, DPSTRF, 9, OUT(5, a[2]), INOUT(6, 1))
LAPACK(dpstf2, DPSTF2, 9, OUT(5, a[2]), INOUT(6, 1))
LAPACK(dpotrs, DPOTRS, 8)
LAPACK(dpotri, DPOTRI, 5)
LAPACK(dposv, DPOSV, 8)
LAPACK(dpocon, DPOCON, 9, WORK(8, a[2]))
LAPACK(dporfs, DPORFS, 16, WORK(15, a[2]))
LAPACK(dpoequ, DPOEQU, 7)
LAPACK(dpoequb, DPOEQUB, 7)
LAPACK(dlaqsy, DLAQSY, 8)
LAPACK(dposvx, DPOSVX, 20, WORK(19, a[3]))

SPECIAL(dpptrf, DPPTRF, 4, Progress)
INTERNAL_AS(jorv_lapack_xdpptrf, 4, Progress, lapack::xdpptrf)
LAPACK(dpptrs, DPPTRS, 7)
INTERNAL(xdpptrs, 7)
LAPACK(dpptri, DPPTRI, 4)
LAPACK(dppsv, DPPSV, 7)
LAPACK(dppcon, DPPCON, 8, WORK(7, a[2]))
LAPACK(dpprfs, DPPRFS, 14, WORK(13, a[2]))
LAPACK(dppequ, DPPEQU, 7)
LAPACK(dlaqsp, DLAQSP, 7)
LAPACK(dppsvx, DPPSVX, 18, WORK(17, a[3]))

SPECIAL(dpbtrf, DPBTRF, 6, Progress)
LAPACK(dpbtf2, DPBTF2, 6)
LAPACK(dpbstf, DPBSTF, 6)
LAPACK(dpbtrs, DPBTRS, 9)
INTERNAL(xdpbtrs, 9)
INTERNAL(dpbts2, 9)
LAPACK(dpbsv, DPBSV, 9)
LAPACK(dpbcon, DPBCON, 10, WORK(9, a[2]))
LAPACK(dpbrfs, DPBRFS, 17, WORK(16, a[2]))
LAPACK(dpbequ, DPBEQU, 9)
LAPACK(dlaqsb, DLAQSB, 9)
LAPACK(dpbsvx, DPBSVX, 21, WORK(20, a[3]))
