// The 34 public BLAS routines. A line gives the routine, its name in capitals, the number of arguments,
// the C++ function behind it and, for levels 2 and 3, the rows that its matrices must hold.
#include <cstring>

#include "base/edge.hpp"
#include "blas/blas.hpp"
#include "serv/services.hpp"

#define ENTRY(name, NAME, count, function)           \
  BY_ADDRESS(name##_, count, function, edge::Public) \
  SPELLINGS(name, NAME)

// The checker is a routine of its own too; it answers 1 after it has reported the first wrong argument.
#define CHECKED(name, NAME, count, function, ...)                                             \
  EXPORT std::int64_t jorv_blas_errchk_##name(PARAMETERS_##count) {                           \
    void* const p[]{ARGUMENTS_##count};                                                       \
    return refused<edge::Of<decltype(function)>, edge::Internal>(#NAME, __VA_ARGS__, p);      \
  }                                                                                           \
  EXPORT void name##_(PARAMETERS_##count) {                                                   \
    using S = edge::Of<decltype(function)>;                                                   \
    static_assert(S::pointers == count);                                                      \
    void* const p[]{ARGUMENTS_##count};                                                       \
    if (!refused<S, edge::Public>(#NAME, __VA_ARGS__, p)) S::call<edge::Public>(function, p); \
  }                                                                                           \
  SPELLINGS(name, NAME)

namespace {

// Handlers in C print the name up to its null character, and those with long integers read all 64 bits.
[[gnu::cold, gnu::noinline]] void report(const char* name, std::int32_t position) {
  char padded[] = "      ";
  std::memcpy(padded, name, std::strlen(name));
  alignas(std::int64_t) const std::int32_t halves[]{position, 0};
  cdecl_xerbla(padded, halves, 6);
}

template <class Signature, class Int, class Rows>
INLINE bool refused(const char* name, Rows rows, void* const* p) {
  const int position = Signature::template check<Int>(rows, p);
  if (position != 0) report(name, position);
  return position != 0;
}

template <class... N>
std::array<idx, sizeof...(N)> rows(N... n) {
  return {idx(n)...};
}

}  // namespace

ENTRY(ddot, DDOT, 5, blas::ddot)
ENTRY(dsdot, DSDOT, 5, blas::dsdot)
ENTRY(daxpy, DAXPY, 6, blas::daxpy)
ENTRY(dcopy, DCOPY, 5, blas::dcopy)
ENTRY(dswap, DSWAP, 5, blas::dswap)
ENTRY(drot, DROT, 7, blas::drot)
ENTRY(dscal, DSCAL, 4, blas::dscal)
ENTRY(dnrm2, DNRM2, 3, blas::dnrm2)
ENTRY(dasum, DASUM, 3, blas::dasum)
ENTRY(drotm, DROTM, 6, blas::drotm)
ENTRY(drotg, DROTG, 4, blas::drotg)
ENTRY(drotmg, DROTMG, 5, blas::drotmg)

#define SQUARE [](Uplo, idx n, auto&&...) { return rows(n); }
#define TRIANGLE [](Uplo, Op, Diag, idx n, auto&&...) { return rows(n); }
CHECKED(dgemv, DGEMV, 11, blas::dgemv, [](Op, idx m, auto&&...) { return rows(m); })
CHECKED(dgbmv, DGBMV, 13, blas::dgbmv,
        [](Op, idx, idx, idx kl, idx ku, auto&&...) { return rows(kl + ku + 1); })
CHECKED(dsymv, DSYMV, 10, blas::dsymv, SQUARE)
CHECKED(dsbmv, DSBMV, 11, blas::dsbmv, [](Uplo, idx, idx k, auto&&...) { return rows(k + 1); })
CHECKED(dspmv, DSPMV, 9, blas::dspmv, nullptr)
CHECKED(dtrmv, DTRMV, 8, blas::dtrmv, TRIANGLE)
CHECKED(dtbmv, DTBMV, 9, blas::dtbmv, [](Uplo, Op, Diag, idx, idx k, auto&&...) { return rows(k + 1); })
CHECKED(dtpmv, DTPMV, 7, blas::dtpmv, nullptr)
CHECKED(dtrsv, DTRSV, 8, blas::dtrsv, TRIANGLE)
CHECKED(dtbsv, DTBSV, 9, blas::dtbsv, [](Uplo, Op, Diag, idx, idx k, auto&&...) { return rows(k + 1); })
CHECKED(dtpsv, DTPSV, 7, blas::dtpsv, nullptr)
CHECKED(dger, DGER, 9, blas::dger, [](idx m, auto&&...) { return rows(m); })
CHECKED(dsyr, DSYR, 7, blas::dsyr, SQUARE)
CHECKED(dsyr2, DSYR2, 9, blas::dsyr2, SQUARE)
CHECKED(dspr, DSPR, 6, blas::dspr, nullptr)
CHECKED(dspr2, DSPR2, 8, blas::dspr2, nullptr)

CHECKED(dgemm, DGEMM, 13, blas::dgemm, [](Op ta, Op tb, idx m, idx n, idx k, auto&&...) {
  return rows(ta == NoTrans ? m : k, tb == NoTrans ? k : n, m);
})
CHECKED(dsymm, DSYMM, 12, blas::dsymm,
        [](Side side, Uplo, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m, m); })
CHECKED(dsyrk, DSYRK, 10, blas::dsyrk,
        [](Uplo, Op trans, idx n, idx k, auto&&...) { return rows(trans == NoTrans ? n : k, n); })
CHECKED(dsyr2k, DSYR2K, 12, blas::dsyr2k, [](Uplo, Op trans, idx n, idx k, auto&&...) {
  return rows(trans == NoTrans ? n : k, trans == NoTrans ? n : k, n);
})
CHECKED(dtrmm, DTRMM, 11, blas::dtrmm,
        [](Side side, Uplo, Op, Diag, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m); })
CHECKED(dtrsm, DTRSM, 11, blas::dtrsm,
        [](Side side, Uplo, Op, Diag, idx m, idx n, auto&&...) { return rows(side == Left ? m : n, m); })
