#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"
#include "lapack/iface/border.hpp"
#include "lapack_ps/symmetric.hpp"

namespace lapack {

static Info errchk_dsytrd(char uplo, idx n, DMat a, DArray, DArray, DArray, DArray, idx lwork) {
  return first_wrong("DSYTRD", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4), enough(lwork, 1, 9)},
                     cdecl_xerbla);
}
static Info errchk_dsygst(idx itype, char uplo, idx n, DMat a, CMat b) {
  return first_wrong(
      "DSYGST", {between(itype, 1, 3, 1), letter<Uplo>(uplo, 2), size(n, 3), holds(a, n, 5), holds(b, n, 7)},
      cdecl_xerbla);
}

}  // namespace lapack

CHECKED(dsytrd, DSYTRD, 10, None, dsytrd)
INTERNAL(xdsytrd, 10)
LAPACK(dsytd2, DSYTD2, 8)
INTERNAL(dsytd3, 8)
LAPACK(dlatrd, DLATRD, 9)
INTERNAL(xdlatrd, 9)
LAPACK(dsptrd, DSPTRD, 7)
INTERNAL(xdsptrd, 7)
INTERNAL(dsptd2, 7)
INTERNAL(dlatdp, 8)
PER_SET(symmetric, dsymv_nb, 11)
PER_SET(symmetric, dsyr2_nb, 10)
PER_SET(symmetric, dsyr2k_nb, 13)

CHECKED(dsygst, DSYGST, 8, None, dsygst)
LAPACK(dsygs2, DSYGS2, 8)
LAPACK(dspgst, DSPGST, 6)
