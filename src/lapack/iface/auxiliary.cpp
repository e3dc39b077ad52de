#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/auxiliary/random.hpp"
#include "lapack_ps/trapezoids.hpp"

INTERNAL(dlamch, 1)
INTERNAL(slamch, 1)
INTERNAL(dlamc3, 2)
INTERNAL(dlamul, 2)
LAPACK(dlabad, DLABAD, 2)
LAPACK(disnan, DISNAN, 1)
LAPACK(dlaisnan, DLAISNAN, 2)
LAPACK(dlapy2, DLAPY2, 2)
LAPACK(dlapy3, DLAPY3, 3)
LAPACK(dladiv, DLADIV, 6)
LAPACK(dlaset, DLASET, 7)
LAPACK(dlacpy, DLACPY, 7)
INTERNAL(xdlaset, 7)
INTERNAL(xdlacpy, 7)
INTERNAL(dppunpack, 9)
INTERNAL(dpppack, 9)
LAPACK(dlag2s, DLAG2S, 7)
LAPACK(dlat2s, DLAT2S, 7)
LAPACK(dlascl, DLASCL, 10)
PER_SET(trapezoids, dlacpy2, 9)

LAPACK(dlasrt, DLASRT, 4)
LAPACK(dlamrg, DLAMRG, 6, OUT(6, max(a[1], 0) + max(a[2], 0)))
LAPACK(dlapmt, DLAPMT, 6, INOUT(6, a[3], a[3] > 1))
LAPACK(dlaruv, DLARUV, 3, INOUT(1, 4))
LAPACK(dlarnv, DLARNV, 4, INOUT(2, 4))
