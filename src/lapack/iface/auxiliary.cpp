#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/iface/border.hpp"

INTERNAL(dlamch, 1, None)
INTERNAL(slamch, 1, None)
INTERNAL(dlamc3, 2, None)
LAPACK(dlabad, DLABAD, 2, Errors)
LAPACK(disnan, DISNAN, 1, Errors)
LAPACK(dlaisnan, DLAISNAN, 2, Errors)
LAPACK(dlapy2, DLAPY2, 2, Errors)
LAPACK(dlapy3, DLAPY3, 3, Errors)
LAPACK(dladiv, DLADIV, 6, Errors)
LAPACK(dlaset, DLASET, 7, Errors)
LAPACK(dlacpy, DLACPY, 7, Errors)
LAPACK(dlag2s, DLAG2S, 7, None)
LAPACK(dlat2s, DLAT2S, 7, None)
LAPACK(dlascl, DLASCL, 10, Errors)
