#include "lapack/kernel/tridiagonal/tridiagonal.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dpttrf, DPTTRF, 4, Errors)
LAPACK(dpttrs, DPTTRS, 7, Errors)
INTERNAL(xdpttrs, 7)
PER_SET(tridiagonal, dptts2, 6)
PER_PROCESSOR(dptts2, DPTTS2, 6)
LAPACK(dptsv, DPTSV, 7, Errors)
LAPACK(dptcon, DPTCON, 7, Errors)
LAPACK(dptrfs, DPTRFS, 14, Errors)
LAPACK(dptsvx, DPTSVX, 16, Errors)

LAPACK(dgttrf, DGTTRF, 7, Errors, OUT(6, a[1]))
LAPACK(dgttrs, DGTTRS, 11, Errors, IN(8, a[2]))
INTERNAL(xdgttrs, 11)
PER_SET(tridiagonal, dgtts2, 10)
PER_PROCESSOR(dgtts2, DGTTS2, 10, IN(8, a[2]))
LAPACK(dgtsv, DGTSV, 8, Errors)
PER_SET(tridiagonal, dgtsv_small, 8)
INTERNAL(dlagtm, 12)
LAPACK(dgtcon, DGTCON, 12, Errors, IN(7, a[2]), WORK(11, a[2]))
LAPACK(dgtrfs, DGTRFS, 20, Errors, IN(11, a[2]), WORK(19, a[2]))
LAPACK(dgtsvx, DGTSVX, 22, Errors, PIVOTS(12, a[3]), WORK(21, a[3]))
