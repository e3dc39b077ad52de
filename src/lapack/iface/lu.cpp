#include "lapack/kernel/lu/lu.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/lu/complete.hpp"
#include "lapack/kernel/lu/equilibration.hpp"

LAPACK(dgetrf, DGETRF, 6, Progress, OUT(5, min(a[1], a[2])))
LAPACK(dgetf2, DGETF2, 6, None, OUT(5, min(a[1], a[2])))
LAPACK(dgetrs, DGETRS, 9, Errors, IN(6, a[2]))
LAPACK(dgetri, DGETRI, 7, Errors, IN(4, a[1], a[6] != -1))
LAPACK(dgesv, DGESV, 8, Errors, OUT(5, a[1]))
LAPACK(dgesvx, DGESVX, 22, Errors, PIVOTS(9, a[3]), WORK(21, a[3]))
LAPACK(dlaswp, DLASWP, 7, Errors,
       IN(6, a[7] > 0 ? a[4] + (a[5] - a[4]) * a[7] : 1 + (1 - a[5]) * a[7], a[4] <= a[5] && a[7] != 0))

LAPACK(dgeequ, DGEEQU, 10, Errors)
LAPACK(dgeequb, DGEEQUB, 10, Errors)
LAPACK(dlaqge, DLAQGE, 10, Errors)
LAPACK(dgetc2, DGETC2, 6, None, OUT(4, a[1]), OUT(5, a[1]))
LAPACK(dgesc2, DGESC2, 7, Errors, IN(5, a[1]), IN(6, a[1]))
