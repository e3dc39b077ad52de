#include "lapack/kernel/symmetric_eigen/symmetric_eigen.hpp"
#include "lapack/iface/border.hpp"

// The drivers that end with IWORK at `position` and IFAIL. JOBZ and N are the arguments `job` and
// `order`.
#define FAILURES(position, job, order) \
  WORK(position, 5 * a[order]), OUT(position + 1, a[order], a.is(job, "V"))

LAPACK(dsyev, DSYEV, 9)
CHECKED(dsyevd, DSYEVD, 11, None, dsyevd, IWORK(9))
LAPACK(dsyevx, DSYEVX, 20, NUMBERS(9, 2), FAILURES(18, 1, 4))
LAPACK(dsyevr, DSYEVR, 21, NUMBERS(9, 2), OUT(16, 2 * a[4], a.is(1, "V") && !a.is(2, "V")), IWORK(19))

LAPACK(dspev, DSPEV, 9)
LAPACK(dspevd, DSPEVD, 12, IWORK(10))
LAPACK(dspevx, DSPEVX, 18, NUMBERS(8, 2), FAILURES(16, 1, 4))

LAPACK(dsbev, DSBEV, 11)
LAPACK(dsbevd, DSBEVD, 14, IWORK(12))
LAPACK(dsbevx, DSBEVX, 22, NUMBERS(12, 2), FAILURES(20, 1, 4))

LAPACK(dstev, DSTEV, 8)
LAPACK(dstevd, DSTEVD, 11, IWORK(9))
LAPACK(dstevx, DSTEVX, 18, NUMBERS(8, 2), FAILURES(16, 1, 3))
LAPACK(dstevr, DSTEVR, 20, NUMBERS(8, 2), OUT(15, 2 * a[3], a.is(1, "V")), IWORK(18))

LAPACK(dsygv, DSYGV, 12)
LAPACK(dsygvd, DSYGVD, 14, IWORK(12))
LAPACK(dsygvx, DSYGVX, 23, NUMBERS(12, 3), FAILURES(21, 2, 5))

LAPACK(dspgv, DSPGV, 11)
LAPACK(dspgvd, DSPGVD, 14, IWORK(12))
LAPACK(dspgvx, DSPGVX, 20, NUMBERS(10, 3), FAILURES(18, 2, 5))

LAPACK(dsbgv, DSBGV, 14)
LAPACK(dsbgvd, DSBGVD, 17, IWORK(15))
LAPACK(dsbgvx, DSBGVX, 25, NUMBERS(15, 2), FAILURES(23, 1, 4))
