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
LAPACK(dpocon, DPOCON, 9, Errors, WORK(8, a[2]))

LAPACK(dpptrf, DPPTRF, 4, Errors | Progress)
INTERNAL_AS(jorv_lapack_xdpptrf, 4, Progress, lapack::xdpptrf)
LAPACK(dppcon, DPPCON, 8, Errors, WORK(7, a[2]))

LAPACK(dpbtrf, DPBTRF, 6, Errors | Progress)
LAPACK(dpbtf2, DPBTF2, 6, Errors)
LAPACK(dpbstf, DPBSTF, 6, Errors)
LAPACK(dpbcon, DPBCON, 10, Errors, WORK(9, a[2]))
