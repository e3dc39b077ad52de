#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/cholesky/tile_table.hpp"
#include "lapack_ps/cholesky.hpp"

namespace lapack {

static Info errchk_dpotrf(char uplo, idx n, DMat a) {
  return first_wrong("DPOTRF", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)}, cdecl_xerbla);
}

}  // namespace lapack

OFFLOADED(dpotrf, DPOTRF, 5, Progress, a[2] >= 6144)
LAPACK(dpotf2, DPOTF2, 5, Errors)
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
LAPACK(dpstrf, DPSTRF, 9, Errors, OUT(5, a[2]), INOUT(6, 1))
LAPACK(dpstf2, DPSTF2, 9, Errors, OUT(5, a[2]), INOUT(6, 1))
LAPACK(dpotrs, DPOTRS, 8, Errors)
LAPACK(dpotri, DPOTRI, 5, Errors)
LAPACK(dposv, DPOSV, 8, Errors)
LAPACK(dpocon, DPOCON, 9, Errors, WORK(8, a[2]))
LAPACK(dporfs, DPORFS, 16, Errors, WORK(15, a[2]))
LAPACK(dpoequ, DPOEQU, 7, Errors)
LAPACK(dpoequb, DPOEQUB, 7, Errors)
LAPACK(dlaqsy, DLAQSY, 8, Errors)
LAPACK(dposvx, DPOSVX, 20, Errors, WORK(19, a[3]))

LAPACK(dpptrf, DPPTRF, 4, Errors | Progress)
INTERNAL_AS(jorv_lapack_xdpptrf, 4, Progress, lapack::xdpptrf)
LAPACK(dpptrs, DPPTRS, 7, Errors)
INTERNAL(xdpptrs, 7)
LAPACK(dpptri, DPPTRI, 4, Errors)
LAPACK(dppsv, DPPSV, 7, Errors)
LAPACK(dppcon, DPPCON, 8, Errors, WORK(7, a[2]))
LAPACK(dpprfs, DPPRFS, 14, Errors, WORK(13, a[2]))
LAPACK(dppequ, DPPEQU, 7, Errors)
LAPACK(dlaqsp, DLAQSP, 7, Errors)
LAPACK(dppsvx, DPPSVX, 18, Errors, WORK(17, a[3]))

LAPACK(dpbtrf, DPBTRF, 6, Errors | Progress)
LAPACK(dpbtf2, DPBTF2, 6, Errors)
LAPACK(dpbstf, DPBSTF, 6, Errors)
LAPACK(dpbtrs, DPBTRS, 9, Errors)
INTERNAL(xdpbtrs, 9)
INTERNAL(dpbts2, 9)
LAPACK(dpbsv, DPBSV, 9, Errors)
LAPACK(dpbcon, DPBCON, 10, Errors, WORK(9, a[2]))
LAPACK(dpbrfs, DPBRFS, 17, Errors, WORK(16, a[2]))
LAPACK(dpbequ, DPBEQU, 9, Errors)
LAPACK(dlaqsb, DLAQSB, 9, Errors)
LAPACK(dpbsvx, DPBSVX, 21, Errors, WORK(20, a[3]))
