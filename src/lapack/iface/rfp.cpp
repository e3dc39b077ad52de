#include "lapack/kernel/rfp/rfp.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dtrttp, DTRTTP, 6, Errors)
LAPACK(dtpttr, DTPTTR, 6, Errors)
LAPACK(dtrttf, DTRTTF, 7, Errors)
LAPACK(dtfttr, DTFTTR, 7, Errors)
LAPACK(dtpttf, DTPTTF, 6, Errors)
LAPACK(dtfttp, DTFTTP, 6, Errors)
LAPACK(dpftrf, DPFTRF, 5, Errors)
LAPACK(dpftrs, DPFTRS, 8, Errors)
LAPACK(dpftri, DPFTRI, 5, Errors)
LAPACK(dtftri, DTFTRI, 6, Errors)
LAPACK(dtfsm, DTFSM, 11, Errors)
LAPACK(dsfrk, DSFRK, 10, Errors)
LAPACK(dlansf, DLANSF, 6, Errors)
