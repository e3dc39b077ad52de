#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dtrtrs, DTRTRS, 10, Errors)
