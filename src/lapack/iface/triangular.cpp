#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

LAPACK(dtrtrs, DTRTRS, 10)
LAPACK(dtptrs, DTPTRS, 9)
LAPACK(dtbtrs, DTBTRS, 11)
INTERNAL(xdtptrs, 9)
INTERNAL(xdtbtrs, 11)
INTERNAL(dtbts2, 11)
LAPACK(dtrtri, DTRTRI, 6)
LAPACK(dtrti2, DTRTI2, 6)
LAPACK(dtptri, DTPTRI, 5)
LAPACK(dlauum, DLAUUM, 5)
LAPACK(dlauu2, DLAUU2, 5)
LAPACK(dlatrs, DLATRS, 11)
LAPACK(dlatps, DLATPS, 10)
LAPACK(dlatbs, DLATBS, 12)
