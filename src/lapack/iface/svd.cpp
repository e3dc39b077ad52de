#include "lapack/kernel/svd/svd.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/bidiagonal/divide.hpp"
#include "lapack/kernel/bidiagonal/dqds.hpp"
#include "lapack/kernel/bidiagonal/reduction.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"
#include "lapack/kernel/svd/jacobi.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {

static Info errchk_dgebrd(idx m, idx n, DMat a, DArray, DArray, DArray, DArray, DArray, idx lwork) {
  return first_wrong("DGEBRD", {size(m, 1), size(n, 2), holds(a, m, 4), enough(lwork, max(1, max(m, n)), 10)},
                     cdecl_xerbla);
}

static Info errchk_dgesvd(char jobu, char jobvt, idx m, idx n, DMat a, DArray, DMat u, DMat vt, DArray, idx) {
  return first_wrong("DGESVD",
                     {letter(jobu, "ASON", 1), letter(jobvt, is(jobu, 'O') ? "ASN" : "ASON", 2), size(m, 3),
                      size(n, 4), holds(a, m, 6), holds(u, is_any(jobu, "AS") ? m : 1, 9),
                      holds(vt,
                            is(jobvt, 'A')   ? n
                            : is(jobvt, 'S') ? min(m, n)
                                             : 1,
                            11)},
                     cdecl_xerbla);
}

}  // namespace lapack

using lapack::merge_levels;

// The levels of the tree that a routine builds with the leaves of the tuning.
static idx levels_of(const char* name, idx n) {
  return merge_levels(n, lapack::ilaenv(lapack::LeafSize, name, ' ', 0, 0, 0, 0));
}

LAPACK(dlas2, DLAS2, 5)
LAPACK(dlasv2, DLASV2, 9)
LAPACK(dbdsqr, DBDSQR, 15)
LAPACK(dlasdq, DLASDQ, 16)
INTERNAL(dlaq1, 7)
INTERNAL(dlaq2, 7)
INTERNAL(dlaq3, 6)
INTERNAL(dlaq4, 6)
INTERNAL(dlasr3, 13)
INTERNAL(xdlasr3, 13)
INTERNAL(dlasr1, 10)
INTERNAL(dlatsp, 7)

LAPACK(dlasq1, DLASQ1, 5)
LAPACK(dlasq2, DLASQ2, 3)
LAPACK(dlasq3, DLASQ3, 20, INOUT(2, 1), INOUT(4, 1), INOUT(13, 1))
LAPACK(dlasq4, DLASQ4, 14, INOUT(13, 1))
LAPACK(dlasq5, DLASQ5, 14)
LAPACK(dlasq6, DLASQ6, 10)

LAPACK(dbdsdc, DBDSDC, 14, OUT(11, 3 * a[3] * (levels_of("DBDSDC", a[3]) + 1), a.is(2, "P")),
       WORK(13, 8 * a[3]))
#define NODES min(a[1], 1) * ((idx{1} << max(1, merge_levels(a[1], a[7]))) - 1)
LAPACK(dlasdt, DLASDT, 7, OUT(4, NODES), OUT(5, NODES), OUT(6, NODES))
LAPACK(dlasd0, DLASD0, 12, WORK(10, 8 * a[1]))
LAPACK(dlasda, DLASDA, 24, OUT(10, a[3]), OUT(15, a[3], a[1] == 1),
       OUT(16, 2 * a[17] * merge_levels(a[3], a[2]), a[1] == 1),
       OUT(18, a[17] * merge_levels(a[3], a[2]), a[1] == 1), WORK(23, 7 * a[3]))
// The order of a merge whose nl is argument k.
#define ORDER(k) (a[k] + a[k + 1] + 1)
LAPACK(dlasd1, DLASD1, 14, INOUT(11, ORDER(1)), WORK(12, 4 * ORDER(1)))
LAPACK(dlasd2, DLASD2, 23, OUT(18, ORDER(1)), OUT(19, ORDER(1)), OUT(20, ORDER(1)), INOUT(21, ORDER(1)),
       OUT(22, ORDER(1)))
#define DLASD3_OF(set, table) \
  INTERNAL_AS(jorv_lapack_ps_##set##_dlasd3, 20, None, lapack::dlasd3_of<&lapack::ps::set::table>)
PROCESSOR_SETS(DLASD3_OF, singular)
INTERNAL_AS(jorv_lapack_ps_dlasd3, 20, None, lapack::dlasd3)
PUBLIC(dlasd3, DLASD3, 20, None, lapack::border::itself, lapack::dlasd3, IN(17, min(a[4], ORDER(1))),
       IN(18, 3))
PER_SET(singular, dlasd4, 9)
PER_PROCESSOR(dlasd4, DLASD4, 9)
LAPACK(dlasd5, DLASD5, 7)
LAPACK(dlasd6, DLASD6, 26, INOUT(10, ORDER(2)), OUT(11, ORDER(2)), OUT(13, 2 * a[14]), WORK(25, 3 * ORDER(2)))
LAPACK(dlasd7, DLASD7, 27, OUT(16, ORDER(2)), OUT(17, ORDER(2)), IN(18, ORDER(2)), OUT(19, ORDER(2)),
       OUT(21, 2 * a[22]))
LAPACK(dlasd8, DLASD8, 12)
LAPACK(dlalsd, DLALSD, 13, WORK(12, a[3] * (3 * merge_levels(a[3], a[2]) + 11)))
LAPACK(dlalsa, DLALSA, 26, IN(12, a[3]), IN(17, a[3]), IN(18, 2 * a[19] * merge_levels(a[3], a[2])),
       IN(20, a[19] * merge_levels(a[3], a[2])), WORK(25, 3 * a[3]))
LAPACK(dlals0, DLALS0, 24, IN(10, ORDER(2)), IN(12, a[13] + a[11], a[11] > 0))

CHECKED(dgebrd, DGEBRD, 11, None, dgebrd)
LAPACK(dgebd2, DGEBD2, 10)
LAPACK(dlabrd, DLABRD, 13)
INTERNAL(xdlabrd, 13)
LAPACK(dgbbrd, DGBBRD, 18)

CHECKED(dgesvd, DGESVD, 14, None, dgesvd)
LAPACK(dgesdd, DGESDD, 14, WORK(13, 8 * min(a[2], a[3])))
LAPACK(dgelss, DGELSS, 13)
LAPACK(dgelsd, DGELSD, 14,
       WORK_RETURNS(13, 1, max(1, min(a[1], a[2])) * (3 * levels_of("DGELSD", min(a[1], a[2])) + 11)))

SPECIAL(dgsvj0, DGSVJ0, 17, NoLength)
SPECIAL(dgsvj1, DGSVJ1, 18, NoLength)
SPECIAL(dgesvj, DGESVJ, 14, NoLength)
SPECIAL(dgejsv, DGEJSV, 19, NoLength, WORK_RETURNS(18, 3, a[7] + 3 * a[8]))
