#include "lapack/kernel/band/band.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/lu/equilibration.hpp"

SPECIAL(dgbtrf, DGBTRF, 8, Progress, OUT(7, min(a[1], a[2])))
INTERNAL_AS(jorv_lapack_xdgbtrf, 8, Progress, lapack::xdgbtrf)
LAPACK(dgbtf2, DGBTF2, 8, OUT(7, min(a[1], a[2])))
LAPACK(dgbtrs, DGBTRS, 11, IN(8, a[2]))
INTERNAL(xdgbtrs, 11)
INTERNAL(dgbts2, 11)
LAPACK(dgbsv, DGBSV, 10, OUT(7, a[1]))
LAPACK(dgbcon, DGBCON, 12, IN(7, a[2]), WORK(11, a[2]))
LAPACK(dgbrfs, DGBRFS, 19, IN(10, a[2]), WORK(18, a[2]))
LAPACK(dgbequ, DGBEQU, 12)
LAPACK(dgbequb, DGBEQUB, 12)
LAPACK(dlaqgb, DLAQGB, 12)
LAPACK(dgbsvx, DGBSVX, 24, PIVOTS(11, a[3]), WORK(23, a[3]))
