/*
 * Gives the condition estimators and the error bounds for triangular systems their outer names.
 */
#include "lapack/kernel/condition/condition.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/condition/estimate.hpp"
#include "lapack/kernel/condition/refinement.hpp"

// KASE and ISAVE hold the estimator's state between calls, so they go both in and out.
LAPACK(dlacn2, DLACN2, 7, INOUT(4, a[1]), INOUT(6, 1), INOUT(7, 3))
LAPACK(dlacon, DLACON, 6, INOUT(4, a[1]), INOUT(6, 1))
LAPACK(drscl, DRSCL, 4)
LAPACK(dgecon, DGECON, 9, WORK(8, a[2]))
LAPACK(dtrcon, DTRCON, 10, WORK(9, a[4]))
LAPACK(dtpcon, DTPCON, 9, WORK(8, a[4]))
LAPACK(dtbcon, DTBCON, 11, WORK(10, a[4]))
LAPACK(dtrrfs, DTRRFS, 16, WORK(15, a[4]))
LAPACK(dtprfs, DTPRFS, 15, WORK(14, a[4]))
LAPACK(dtbrfs, DTBRFS, 17, WORK(16, a[4]))
