#include "lapack/kernel/rfp/rfp.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dtrttp, DTRTTP, 6)
LAPACK(dtpttr, DTPTTR, 6)
LAPACK(dtrttf, DTRTTF, 7)
LAPACK(dtfttr, DTFTTR, 7)
LAPACK(dtpttf, DTPTTF, 6)
LAPACK(dtfttp, DTFTTP, 6)
LAPACK(dpftrf, DPFTRF, 5)
LAPACK(dpftrs, DPFTRS, 8)
LAPACK(dpftri, DPFTRI, 5)
LAPACK(dtftri, DTFTRI, 6)
LAPACK(dtfsm, DTFSM, 11)
LAPACK(dsfrk, DSFRK, 10)
LAPACK(dlansf, DLANSF, 6)
