#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dsbtrd, DSBTRD, 12)
LAPACK(dsbgst, DSBGST, 13)

RETURNING_INFO(dsyrdb, 14)
RETURNING_INFO(ao_dsyrdb, 14)
RETURNING_INFO(ao_dsyrdb2, 14)
INTERNAL(dsyrb2, 10)
INTERNAL(dsyrb2m, 11)
INTERNAL(dsbrdb, 13)
INTERNAL(dsbrdbm, 13)
INTERNAL(dsbrdbn, 9)
INTERNAL(dlaeh2, 9)
INTERNAL(xdlaeh2, 9)
INTERNAL(dlaewyc, 9)
INTERNAL(dlaewyi, 10)
