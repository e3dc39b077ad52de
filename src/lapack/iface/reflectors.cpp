#include "lapack/kernel/reflectors/reflectors.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dlarfg, DLARFG, 5)
LAPACK(dlarfp, DLARFP, 5)
INTERNAL(dlarfgn, 7)
INTERNAL(dcheckvec, 4)
PUBLIC(dlarf, DLARF, 9, None, nullptr, lapack::shared_dlarf)
INTERNAL(dlarf, 9)
INTERNAL(dlarf1, 10)
INTERNAL(iladlr, 4)
INTERNAL(iladlc, 4)
LAPACK(dlarft, DLARFT, 9)
LAPACK(dlarfb, DLARFB, 15)
PER_SET(reflectors, dlarfx, 8)
PER_PROCESSOR(dlarfx, DLARFX, 8)
PER_SET(reflectors, drot2, 7)
PER_SET(reflectors, drot3, 10)
