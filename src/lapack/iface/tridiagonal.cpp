#include "lapack/kernel/tridiagonal/tridiagonal.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dpttrf, DPTTRF, 4)
LAPACK(dpttrs, DPTTRS, 7)
INTERNAL(xdpttrs, 7)
PER_SET(tridiagonal, dptts2, 6)
PER_PROCESSOR(dptts2, DPTTS2, 6)
LAPACK(dptsv, DPTSV, 7)
LAPACK(dptcon, DPTCON, 7)
LAPACK(dptrfs, DPTRFS, 14)
LAPACK(dptsvx, DPTSVX, 16)

LAPACK(dgttrf, DGTTRF, 7, OUT(6, a[1]))
LAPACK(dgttrs, DGTTRS, 11, IN(8, a[2]))
INTERNAL(xdgttrs, 11)
PER_SET(tridiagonal, dgtts2, 10)
PER_PROCESSOR(dgtts2, DGTTS2, 10, IN(8, a[2]))
LAPACK(dgtsv, DGTSV, 8)
PER_SET(tridiagonal, dgtsv_small, 8)
INTERNAL(dlagtm, 12)
LAPACK(dgtcon, DGTCON, 12, IN(7, a[2]), WORK(11, a[2]))
LAPACK(dgtrfs, DGTRFS, 20, IN(11, a[2]), WORK(19, a[2]))
LAPACK(dgtsvx, DGTSVX, 22, PIVOTS(12, a[3]), WORK(21, a[3]))
