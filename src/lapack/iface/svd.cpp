#include "lapack/iface/border.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"

LAPACK(dlas2, DLAS2, 5, Errors)
LAPACK(dlasv2, DLASV2, 9, Errors)
