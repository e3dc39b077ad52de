#include "lapack/kernel/norms/norms.hpp"
#include "lapack/iface/border.hpp"
#include "lapack_ps/norms.hpp"

LAPACK(dlassq, DLASSQ, 5, Errors)
LAPACK(dlange, DLANGE, 6, Errors)
LAPACK(dlansy, DLANSY, 6, Errors)
PER_SET(norms, xdlange, 6)
PER_SET(norms, xdlansy, 6)
LAPACK(dlantr, DLANTR, 8, Errors)
LAPACK(dlantp, DLANTP, 6, Errors)
LAPACK(dlantb, DLANTB, 8, Errors)
LAPACK(dlanhs, DLANHS, 5, Errors)
LAPACK(dlangb, DLANGB, 7, Errors)
LAPACK(dlansp, DLANSP, 5, Errors)
LAPACK(dlansb, DLANSB, 7, Errors)
LAPACK(dlangt, DLANGT, 5, Errors)
LAPACK(dlanst, DLANST, 4, Errors)
