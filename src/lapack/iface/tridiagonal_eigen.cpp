#include "lapack/iface/border.hpp"
#include "lapack/kernel/tridiagonal_eigen/secular.hpp"

LAPACK(dlaed6, DLAED6, 8, Errors)
