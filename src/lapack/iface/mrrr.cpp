/*
 * Gives the solvers for symmetric tridiagonal eigenproblems and their helpers outer names. Lines
 * with TRUSTING are for routines that check nothing, so the public form fetches their arrays
 * before the first call instead of waiting for the routine's checks.
 */
#include "lapack/kernel/mrrr/mrrr.hpp"
#include "lapack/iface/border.hpp"

// Sizes follow N, the third argument: N = 10 gives IBLOCK and ISPLIT 10 elements and IWORK 30.
LAPACK(dstebz, DSTEBZ, 18, NUMBERS(6, 1), OUT(14, a[3]), OUT(15, a[3]), WORK(17, 3 * a[3]))
LAPACK(dlaebz, DLAEBZ, 20, INOUT(13, a[5], a[1] == 3 && a[3] > 0), INOUT(17, 2 * a[4], a[3] > 0), UNUSED(19))
LAPACK(dstein, DSTEIN, 13, IN(6, min(a[1], a[4])), IN(7, a[1]), WORK(11, a[1]), OUT(12, a[4]))
INTERNAL(dlagtf, 9)
INTERNAL(dlagts, 10)
LAPACK(ddisna, DDISNA, 6)

LAPACK(dstemr, DSTEMR, 21, NUMBERS(8, 2), OUT(15, 2 * a[3], a.is(1, "V")), INOUT(16, 1), IWORK(19))
LAPACK(dstegr, DSTEGR, 20, NUMBERS(8, 2), OUT(15, 2 * a[3], a.is(1, "V")), IWORK(18))
LAPACK(dlarrr, DLARRR, 4)
TRUSTING(dlarra, DLARRA, 9, OUT(8, a[1]))
TRUSTING(dlarre, DLARRE, 25, NUMBERS(5, 1), OUT(14, a[2]), OUT(19, a[2]), OUT(20, a[2]), WORK(24, 5 * a[2]))
TRUSTING(dlarrv, DLARRV, 25, IN(7, a[1]), IN(17, a[8]), IN(18, a[8]), OUT(22, 2 * a[8]), WORK(24, 7 * a[1]))
LAPACK(dlarrf, DLARRF, 18)
LAPACK(dlar1v, DLAR1V, 21, INOUT(16, 1), OUT(17, 2))
LAPACK(dlarrd, DLARRD, 25, NUMBERS(6, 1), IN(15, min(a[3], a[14])), OUT(21, a[3]), OUT(22, a[3]),
       WORK(24, 3 * a[3]))
LAPACK(dlarrk, DLARRK, 11)
TRUSTING(dlarrj, DLARRJ, 14, UNUSED(11))
TRUSTING(dlarrb, DLARRB, 17, UNUSED(13))
LAPACK(dlaneg, DLANEG, 6)
LAPACK(dlarrc, DLARRC, 11)
