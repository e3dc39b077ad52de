#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

LAPACK(dtrtrs, DTRTRS, 10, Errors)
LAPACK(dtptrs, DTPTRS, 9, Errors)
LAPACK(dtbtrs, DTBTRS, 11, Errors)
INTERNAL(xdtptrs, 9)
INTERNAL(xdtbtrs, 11)
INTERNAL(dtbts2, 11)
LAPACK(dtrtri, DTRTRI, 6, Errors)
LAPACK(dtrti2, DTRTI2, 6, Errors)
LAPACK(dtptri, DTPTRI, 5, Errors)
LAPACK(dlauum, DLAUUM, 5, Errors)
LAPACK(dlauu2, DLAUU2, 5, Errors)
LAPACK(dlatrs, DLATRS, 11, Errors)
LAPACK(dlatps, DLATPS, 10, Errors)
LAPACK(dlatbs, DLATBS, 12, Errors)
