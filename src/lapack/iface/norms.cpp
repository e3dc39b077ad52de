/*
 * Gives the matrix norms outer names; xdlange and xdlansy get inner ones for each processor set
 * and one that chooses among them.
 */
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/iface/border.hpp"
#include "lapack_ps/norms.hpp"

LAPACK(dlassq, DLASSQ, 5)
LAPACK(dlange, DLANGE, 6)
LAPACK(dlansy, DLANSY, 6)
PER_SET(norms, xdlange, 6)
PER_SET(norms, xdlansy, 6)
LAPACK(dlantr, DLANTR, 8)
LAPACK(dlantp, DLANTP, 6)
LAPACK(dlantb, DLANTB, 8)
LAPACK(dlanhs, DLANHS, 5)
LAPACK(dlangb, DLANGB, 7)
LAPACK(dlansp, DLANSP, 5)
LAPACK(dlansb, DLANSB, 7)
LAPACK(dlangt, DLANGT, 5)
LAPACK(dlanst, DLANST, 4)
