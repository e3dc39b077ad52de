#include "lapack/kernel/generalized/generalized.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/gsvd/gsvd.hpp"

// The Sylvester solver needs no integers, so an IWORK that is only there for its sake gets no copy.

LAPACK(dggev, DGGEV, 17, Errors)
LAPACK(dggevx, DGGEVX, 29, Errors, UNUSED(27), OUT(28, a[5], a.is(4, "EVB")))
LAPACK(dgegs, DGEGS, 17, Errors)

LAPACK(dggbal, DGGBAL, 12, Errors)
LAPACK(dggbak, DGGBAK, 11, Errors)
LAPACK(dgghrd, DGGHRD, 14, Errors)
LAPACK(dhgeqz, DHGEQZ, 20, Errors)
LAPACK(dtgevc, DTGEVC, 16, Errors, IN(3, a[4], a.is(2, "S")))
LAPACK(dlag2, DLAG2, 10, Errors)
LAPACK(dlagv2, DLAGV2, 11, Errors)

LAPACK(dtgex2, DTGEX2, 17, Errors)
LAPACK(dtgexc, DTGEXC, 16, Errors, INOUT(12, 1), INOUT(13, 1))
LAPACK(dtgsen, DTGSEN, 25, Errors, IN(4, a[5]), IWORK(23))
LAPACK(dtgsna, DTGSNA, 20, Errors, IN(3, a[4], a.is(2, "S")), UNUSED(19))
LAPACK(dtgsyl, DTGSYL, 22, Errors, UNUSED(21))
LAPACK(dtgsy2, DTGSY2, 22, Errors, UNUSED(20))
LAPACK(dlatdf, DLATDF, 9, Errors, IN(8, a[2]), IN(9, a[2]))

LAPACK(dggsvd, DGGSVD, 23, Errors, OUT(22, a[5]))
LAPACK(dggsvp, DGGSVP, 24, Errors, WORK(21, a[6]))
LAPACK(dtgsja, DTGSJA, 25, Errors)
LAPACK(dlags2, DLAGS2, 13, Errors)
LAPACK(dlapll, DLAPLL, 6, Errors)
