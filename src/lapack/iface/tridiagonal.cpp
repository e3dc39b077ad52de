#include "lapack/kernel/tridiagonal/tridiagonal.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dpttrf, DPTTRF, 4, Errors)
