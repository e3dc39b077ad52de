#include "lapack/kernel/generalized/generalized.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/gsvd/gsvd.hpp"

// The Sylvester solver needs no integers, so an IWORK that is only there for its sake gets no copy.

LAPACK(dggev, DGGEV, 17)
LAPACK(dggevx, DGGEVX, 29, UNUSED(27), OUT(28, a[5], a.is(4, "EVB")))
LAPACK(dgegs, DGEGS, 17)

LAPACK(dggbal, DGGBAL, 12)
LAPACK(dggbak, DGGBAK, 11)
LAPACK(dgghrd, DGGHRD, 14)
LAPACK(dhgeqz, DHGEQZ, 20)
LAPACK(dtgevc, DTGEVC, 16, IN(3, a[4], a.is(2, "S")))
LAPACK(dlag2, DLAG2, 10)
LAPACK(dlagv2, DLAGV2, 11)

LAPACK(dtgex2, DTGEX2, 17)
LAPACK(dtgexc, DTGEXC, 16, INOUT(12, 1), INOUT(13, 1))
LAPACK(dtgsen, DTGSEN, 25, IN(4, a[5]), IWORK(23))
LAPACK(dtgsna, DTGSNA, 20, IN(3, a[4], a.is(2, "S")), UNUSED(19))
LAPACK(dtgsyl, DTGSYL, 22, UNUSED(21))
LAPACK(dtgsy2, DTGSY2, 22, UNUSED(20))
LAPACK(dlatdf, DLATDF, 9, IN(8, a[2]), IN(9, a[2]))

LAPACK(dggsvd, DGGSVD, 23, OUT(22, a[5]))
LAPACK(dggsvp, DGGSVP, 24, WORK(21, a[6]))
LAPACK(dtgsja, DTGSJA, 25)
LAPACK(dlags2, DLAGS2, 13)
LAPACK(dlapll, DLAPLL, 6)
