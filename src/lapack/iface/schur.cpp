#include "lapack/kernel/schur/schur.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"

namespace lapack {

static Info errchk_dgehrd(idx n, idx ilo, idx ihi, DMat a, DArray, DArray, idx lwork) {
  return first_wrong("DGEHRD",
                     {size(n, 1), between(ilo, 1, max<idx>(1, n), 2), between(ihi, min(ilo, n), n, 3),
                      holds(a, n, 5), enough(lwork, max<idx>(1, n), 8)},
                     cdecl_xerbla);
}
static Info errchk_dgeev(char jobvl, char jobvr, idx n, DMat a, DArray, DArray, DMat vl, DMat vr, DArray,
                         idx) {
  return first_wrong("DGEEV",
                     {letter(jobvl, "VN", 1), letter(jobvr, "VN", 2), size(n, 3), holds(a, n, 5),
                      holds(vl, is(jobvl, 'V') ? n : 0, 9), holds(vr, is(jobvr, 'V') ? n : 0, 11)},
                     cdecl_xerbla);
}

}  // namespace lapack

CHECKED(dgeev, DGEEV, 14, None, dgeev)
LAPACK(dgeevx, DGEEVX, 23, WORK(22, 2 * a[5] - 2, a.is(4, "VB")))

LAPACK(dgebal, DGEBAL, 8)
LAPACK(dgebak, DGEBAK, 10)
CHECKED(dgehrd, DGEHRD, 9, None, dgehrd)
INTERNAL(dgehd2, 8)
LAPACK(dlahr2, DLAHR2, 10)
LAPACK(dlahrd, DLAHRD, 10)
LAPACK(dhsein, DHSEIN, 19, INOUT(4, a[5]), OUT(17, a[14], a.is(1, "LB")), OUT(18, a[14], a.is(1, "RB")))
LAPACK(dlaein, DLAEIN, 16)

LAPACK(dhseqr, DHSEQR, 14)
LAPACK(dlahqr, DLAHQR, 14)
LAPACK(dlaqr0, DLAQR0, 16)
LAPACK(dlaqr1, DLAQR1, 8)
LAPACK(dlaqr2, DLAQR2, 26)
LAPACK(dlaqr3, DLAQR3, 26)
LAPACK(dlaqr4, DLAQR4, 16)
LAPACK(dlaqr5, DLAQR5, 25)
LAPACK(dlanv2, DLANV2, 10)

LAPACK(dlaexc, DLAEXC, 11)
LAPACK(dtrexc, DTREXC, 10, INOUT(7, 1), INOUT(8, 1))
LAPACK(dtrsen, DTRSEN, 18, IN(3, a[4]), IWORK(16))
LAPACK(dtrevc, DTREVC, 14, INOUT(3, a[4], a.is(2, "S")))
LAPACK(dtrsna, DTRSNA, 18, IN(3, a[4], a.is(2, "S")), WORK(17, 2 * a[4] - 2, a.is(1, "VB")))

LAPACK(dtrsyl, DTRSYL, 13)
LAPACK(dlasy2, DLASY2, 16)
LAPACK(dlaln2, DLALN2, 18)
LAPACK(dlaqtr, DLAQTR, 11)
