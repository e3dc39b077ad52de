#include "lapack/iface/border.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/bidiagonal/dqds.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"

LAPACK(dlas2, DLAS2, 5, Errors)
LAPACK(dlasv2, DLASV2, 9, Errors)
LAPACK(dbdsqr, DBDSQR, 15, Errors)
LAPACK(dlasdq, DLASDQ, 16, Errors)
INTERNAL(dlaq1, 7)
INTERNAL(dlaq2, 7)
INTERNAL(dlaq3, 6)
INTERNAL(dlaq4, 6)
INTERNAL(dlasr3, 13)
INTERNAL(xdlasr3, 13)
INTERNAL(dlasr1, 10)
INTERNAL(dlatsp, 7)

LAPACK(dlasq1, DLASQ1, 5, Errors)
LAPACK(dlasq2, DLASQ2, 3, Errors)
LAPACK(dlasq3, DLASQ3, 20, Errors, INOUT(2, 1), INOUT(4, 1), INOUT(13, 1))
LAPACK(dlasq4, DLASQ4, 14, Errors, INOUT(13, 1))
LAPACK(dlasq5, DLASQ5, 14, Errors)
LAPACK(dlasq6, DLASQ6, 10, Errors)
