// The 34 public BLAS routines. A line gives the routine, its name in capitals, the number of arguments,
// the C++ function behind it and, for levels 2 and 3, the rows that its matrices must hold.
#include "base/edge.hpp"
#include "blas/blas.hpp"
#include "serv/report.hpp"

#define UNCHECKED(name, NAME, count, function)       \
  BY_ADDRESS(name##_, count, function, edge::Public) \
  SPELLINGS(name, NAME)

// The checker is a routine of its own too; it answers 1 after it has reported the first wrong argument.
#define BLAS(name, NAME, count, function, ...)                                                \
  EXPORT idx jorv_blas_errchk_##name(PARAMETERS_##count) {                                    \
    void* const p[]{ARGUMENTS_##count};                                                       \
    return refused<edge::Of<decltype(function)>, idx>(#NAME, __VA_ARGS__, p);                 \
  }                                                                                           \
  EXPORT void name##_(PARAMETERS_##count) {                                                   \
    using S = edge::Of<decltype(function)>;                                                   \
    static_assert(S::pointers == count);                                                      \
    void* const p[]{ARGUMENTS_##count};                                                       \
    if (!refused<S, edge::Public>(#NAME, __VA_ARGS__, p)) S::call<edge::Public>(function, p); \
  }                                                                                           \
  SPELLINGS(name, NAME)

namespace {

template <class Signature, class Int, class Rows>
INLINE bool refused(const char* name, Rows rows, void* const* p) {
  const int position = Signature::template check<Int>(rows, p);
  if (position != 0) [[unlikely]] {
    char padded[] = "      ";
    for (int i = 0; name[i]; ++i) padded[i] = name[i];
    serv::report(cdecl_xerbla, padded, position);
  }
  return position != 0;
}

// Those of a band need not fit into an idx.
template <class... N>
std::array<std::int64_t, sizeof...(N)> rows(N... n) {
  return {n...};
}

}  // namespace

UNCHECKED(ddot, DDOT, 5, blas::ddot)
UNCHECKED(dsdot, DSDOT, 5, blas::dsdot)
UNCHECKED(daxpy, DAXPY, 6, blas::daxpy)
UNCHECKED(dcopy, DCOPY, 5, blas::dcopy)
UNCHECKED(dswap, DSWAP, 5, blas::dswap)
UNCHECKED(drot, DROT, 7, blas::drot)
UNCHECKED(dscal, DSCAL, 4, blas::shared_dscal)
UNCHECKED(dnrm2, DNRM2, 3, blas::dnrm2_in_row)
UNCHECKED(dasum, DASUM, 3, blas::dasum_in_row)
UNCHECKED(drotm, DROTM, 6, blas::drotm)
UNCHECKED(drotg, DROTG, 4, blas::drotg)
UNCHECKED(drotmg, DROTMG, 5, blas::drotmg)

#define SQUARE [](Uplo, idx n, auto&&...) { return rows(n); }
#define TRIANGLE [](Uplo, Op, Diag, idx n, auto&&...) { return rows(n); }
BLAS(dgemv, DGEMV, 11, blas::dgemv, [](Op, idx m, auto&&...) { return rows(m); })
BLAS(dgbmv, DGBMV, 13, blas::dgbmv,
     [](Op, idx, idx, idx kl, idx ku, auto&&...) { return rows(std::int64_t{1} + kl + ku); })
BLAS(dsymv, DSYMV, 10, blas::dsymv, SQUARE)
BLAS(dsbmv, DSBMV, 11, blas::dsbmv, [](Uplo, idx, idx k, auto&&...) { return rows(std::int64_t{1} + k); })
BLAS(dspmv, DSPMV, 9, blas::dspmv, nullptr)
BLAS(dtrmv, DTRMV, 8, blas::dtrmv, TRIANGLE)
BLAS(dtbmv, DTBMV, 9, blas::dtbmv,
     [](Uplo, Op, Diag, idx, idx k, auto&&...) { return rows(std::int64_t{1} + k); })
BLAS(dtpmv, DTPMV, 7, blas::dtpmv, nullptr)
BLAS(dtrsv, DTRSV, 8, blas::dtrsv, TRIANGLE)
BLAS(dtbsv, DTBSV, 9, blas::dtbsv,
     [](Uplo, Op, Diag, idx, idx k, auto&&...) { return rows(std::int64_t{1} + k); })
BLAS(dtpsv, DTPSV, 7, blas::dtpsv, nullptr)
BLAS(dger, DGER, 9, blas::dger, [](idx m, auto&&...) { return rows(m); })
BLAS(dsyr, DSYR, 7, blas::dsyr, SQUARE)
BLAS(dsyr2, DSYR2, 9, blas::dsyr2, SQUARE)
BLAS(dspr, DSPR, 6, blas::dspr, nullptr)
BLAS(dspr2, DSPR2, 8, blas::dspr2, nullptr)

BLAS(dgemm, DGEMM, 13, blas::dgemm, [](Op ta, Op tb, idx m, idx n, idx k, auto&&...) {
  return rows(ta == NoTrans ? m : k, tb == NoTrans ? k : n, m);
})
BLAS(dsymm, DSYMM, 12, blas::dsymm,
     [](Side side, Uplo, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m, m); })
BLAS(dsyrk, DSYRK, 10, blas::dsyrk,
     [](Uplo, Op trans, idx n, idx k, auto&&...) { return rows(trans == NoTrans ? n : k, n); })
BLAS(dsyr2k, DSYR2K, 12, blas::dsyr2k, [](Uplo, Op trans, idx n, idx k, auto&&...) {
  return rows(trans == NoTrans ? n : k, trans == NoTrans ? n : k, n);
})
BLAS(dtrmm, DTRMM, 11, blas::dtrmm,
     [](Side side, Uplo, Op, Diag, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m); })
BLAS(dtrsm, DTRSM, 11, blas::dtrsm,
     [](Side side, Uplo, Op, Diag, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m); })
