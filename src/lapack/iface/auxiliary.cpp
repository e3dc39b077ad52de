#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dlascl, DLASCL, 10, Errors)
