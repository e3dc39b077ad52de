#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dlartg, DLARTG, 5)
LAPACK(dlargv, DLARGV, 7)
LAPACK(dlar2v, DLAR2V, 8)
PER_SET(rotations, dlartv, 8)
PER_PROCESSOR(dlartv, DLARTV, 8)
LAPACK(dlasr, DLASR, 9)
PER_SET(rotations, dlasr_lvf, 6)
PER_SET(rotations, dlasr_lvb, 6)
PER_SET(rotations, dlasr_ltf, 6)
PER_SET(rotations, dlasr_ltb, 6)
PER_SET(rotations, dlasr_lbf, 6)
PER_SET(rotations, dlasr_lbb, 6)
