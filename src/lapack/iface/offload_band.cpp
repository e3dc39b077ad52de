/*
 * Gives dsyrdb_offload an inner name that also returns its INFO.
 */
#include "lapack/iface/border.hpp"
#include "lapack/kernel/band_reduction/two_stages.hpp"

RETURNING_INFO(dsyrdb_offload, 14)
