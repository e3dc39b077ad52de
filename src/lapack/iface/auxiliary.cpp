#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/auxiliary/random.hpp"
#include "lapack_ps/trapezoids.hpp"

INTERNAL(dlamch, 1)
INTERNAL(slamch, 1)
INTERNAL(dlamc3, 2)
INTERNAL(dlamul, 2)
LAPACK(dlabad, DLABAD, 2, Errors)
LAPACK(disnan, DISNAN, 1, Errors)
LAPACK(dlaisnan, DLAISNAN, 2, Errors)
LAPACK(dlapy2, DLAPY2, 2, Errors)
LAPACK(dlapy3, DLAPY3, 3, Errors)
LAPACK(dladiv, DLADIV, 6, Errors)
LAPACK(dlaset, DLASET, 7, Errors)
LAPACK(dlacpy, DLACPY, 7, Errors)
INTERNAL(xdlaset, 7)
INTERNAL(xdlacpy, 7)
INTERNAL(dppunpack, 9)
INTERNAL(dpppack, 9)
LAPACK(dlag2s, DLAG2S, 7, None)
LAPACK(dlat2s, DLAT2S, 7, None)
LAPACK(dlascl, DLASCL, 10, Errors)
PER_SET(trapezoids, dlacpy2, 9)

LAPACK(dlasrt, DLASRT, 4, Errors)
LAPACK(dlamrg, DLAMRG, 6, Errors, OUT(6, max(a[1], 0) + max(a[2], 0)))
LAPACK(dlapmt, DLAPMT, 6, Errors, INOUT(6, a[3], a[3] > 1))
LAPACK(dlaruv, DLARUV, 3, Errors, INOUT(1, 4))
LAPACK(dlarnv, DLARNV, 4, Errors, INOUT(2, 4))
