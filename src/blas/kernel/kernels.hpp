// What a kernel set offers: four tables of functions, one line a kernel. A line gives the name, the
// number of arguments at the by-address border, the result and the C++ parameters. A name that begins
// with x sits under a threaded driver of the same operation. Only drivers call the DRIVEN ones; every set
// exports their names, but in some of them these do nothing (common/empty.cpp).
#pragma once

#include "base/views.hpp"
#include "blas/kernel/gemm_descriptor.hpp"
#include "blas/kernel/gemm_region.hpp"
#include "serv/sets.hpp"

#define LEVEL1_KERNELS(K)                                                          \
  K(idamax, 3, idx, idx n, CVec x)                                                 \
  K(dscal, 4, void, idx n, double alpha, DVec x)                                   \
  K(drotg, 4, void, double* a, double* b, double* c, double* s)                    \
  K(drotmg, 5, void, double* d1, double* d2, double* x1, double y1, double* param) \
  K(drotm, 6, void, idx n, DVec x, DVec y, const double* param)                    \
  K(dnrm2, 3, double, idx n, CVec x)                                               \
  K(dasum, 3, double, idx n, CVec x)                                               \
  K(xdswap, 5, void, idx n, DVec x, DVec y)                                        \
  K(xdcopy, 5, void, idx n, CVec x, DVec y)                                        \
  K(xdaxpy, 6, void, idx n, double alpha, CVec x, DVec y)                          \
  K(xddot, 5, double, idx n, CVec x, CVec y)                                       \
  K(xdsdot, 5, double, idx n, Vec<const float> x, Vec<const float> y)              \
  K(xdrot, 7, void, idx n, DVec x, DVec y, double c, double s)

// xdger is exported as dger. xdsymv_columns adds what the columns from .. to give, in both triangles.
#define LEVEL2_KERNELS(K)                                               \
  LEVEL2_ROUTINES(K)                                                    \
  LEVEL2_DRIVEN(K)                                                      \
  K(xdger, 9, void, idx m, idx n, double alpha, CVec x, CVec y, DMat a) \
  K(xdsymv_columns, 11, void, Uplo uplo, idx n, idx from, idx to, double alpha, CMat a, CVec x, DVec y)
#define LEVEL2_ROUTINES(K)                                                                              \
  K(xdgemv, 11, void, Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y)        \
  K(dgbmv, 13, void, Op trans, idx m, idx n, idx kl, idx ku, double alpha, CMat a, CVec x, double beta, \
    DVec y)                                                                                             \
  K(xdsymv, 10, void, Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y)              \
  K(dsbmv, 11, void, Uplo uplo, idx n, idx k, double alpha, CMat a, CVec x, double beta, DVec y)        \
  K(dspmv, 9, void, Uplo uplo, idx n, double alpha, const double* ap, CVec x, double beta, DVec y)      \
  K(xdtrmv, 8, void, Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x)                             \
  K(dtbmv, 9, void, Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x)                       \
  K(dtpmv, 7, void, Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x)                    \
  K(xdtrsv, 8, void, Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x)                             \
  K(dtbsv, 9, void, Uplo uplo, Op trans, Diag diag, idx n, idx k, CMat a, DVec x)                       \
  K(dtpsv, 7, void, Uplo uplo, Op trans, Diag diag, idx n, const double* ap, DVec x)                    \
  K(xdsyr, 7, void, Uplo uplo, idx n, double alpha, CVec x, DMat a)                                     \
  K(xdsyr2, 9, void, Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a)                            \
  K(dspr, 6, void, Uplo uplo, idx n, double alpha, CVec x, double* ap)                                  \
  K(dspr2, 8, void, Uplo uplo, idx n, double alpha, CVec x, CVec y, double* ap)
// One thread's part of a triangle: k entries of x := op(A) x, k columns of a rank update.
#define LEVEL2_DRIVEN(K)                                                                        \
  K(xdtrmv_in_thread, 10, void, Uplo uplo, Op trans, Diag diag, idx len, CMat a, DVec x, idx k, \
    const double* w)                                                                            \
  K(xdsyr_in_thread, 8, void, Uplo uplo, idx k, double alpha, CVec x, DMat a, idx extra)        \
  K(xdsyr2_in_thread, 10, void, Uplo uplo, idx k, double alpha, CVec x, CVec y, DMat a, idx extra)

#define GEMM_ARGUMENTS Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c
#define GEMM_KERNELS(K) GEMM_ROUTINES(K) GEMM_DRIVEN(K)
#define GEMM_ROUTINES(K)                                                                                    \
  K(xdgemm, 13, void, GEMM_ARGUMENTS)                                                                       \
  /* Variants for two older processor classes; hi_thr is the one for 16 threads and more. */                \
  K(xdgemm_bdz, 13, void, GEMM_ARGUMENTS)                                                                   \
  K(xdgemm_hi_thr_bdz, 13, void, GEMM_ARGUMENTS)                                                            \
  K(dgemm_mscale, 5, void, idx m, idx n, double beta, DMat c)                                               \
  K(dgemm_blk_info_bdz, 9, void, idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr, idx& kr) \
  K(dgemm_blk_info_hi_thr_bdz, 9, void, idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr,   \
    idx& kr)
#define GEMM_DRIVEN(K)                                                                               \
  K(xdgemm0_brc, 13, void, GEMM_ARGUMENTS)                                                           \
  K(xdgemm1_1_brc, 13, void, GEMM_ARGUMENTS)                                                         \
  K(dgemm_blk_info_0_brc, 9, void, idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr, \
    idx& kr)                                                                                         \
  K(dgemm_blk_info_1_brc, 9, void, idx m, idx n, idx k, idx& mb, idx& nb, idx& kb, idx& mr, idx& nr, idx& kr)

// The blocked product by its descriptor. Some arguments are by value at the by-address border too, so
// these have no generated names.
#define GEMM_DESCRIPTOR_KERNELS(K)                                                              \
  K(dgemm_api_support, 0, int)                                                                  \
  K(dgemm_zero_desc, 1, void, GemmDescriptor& desc)                                             \
  K(dgemm_get_optimal_kernel, 1, void, GemmDescriptor& desc)                                    \
  K(dgemm_set_blks_size, 4, void, idx mb, idx nb, idx kb, GemmDescriptor& desc)                 \
  K(dgemm_get_bufs_size, 6, int, int code, int mode, idx m, idx n, idx k, GemmDescriptor& desc) \
  K(xdgemm_par, 15, int, GEMM_ARGUMENTS, int version, GemmDescriptor& desc)

#define LEVEL3_KERNELS(K) LEVEL3_ROUTINES(K) LEVEL3_DRIVEN(K)
#define LEVEL3_ROUTINES(K)                                                                                   \
  K(xdsymm, 12, void, Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) \
  K(xdsyrk, 10, void, Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c)          \
  K(xdsyr2k, 12, void, Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) \
  K(xdtrmm, 11, void, Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) \
  K(xdtrsm, 11, void, Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b)
#define LEVEL3_DRIVEN(K)                                                                               \
  K(dsyrk_pst, 10, void, Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) \
  K(dsyrk_4k, 10, void, Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c)

namespace blas {

#define KERNEL_MEMBER(name, slots, result, ...) result (*name)(__VA_ARGS__);
struct Level1 {
  LEVEL1_KERNELS(KERNEL_MEMBER)
};
struct Level2 {
  LEVEL2_KERNELS(KERNEL_MEMBER)
};
struct Gemm {
  GEMM_KERNELS(KERNEL_MEMBER)
  GEMM_DESCRIPTOR_KERNELS(KERNEL_MEMBER)
  void (*xdgemm_call)(const GemmCall& g);  // xdgemm, for those who have its arguments together
  void (*dgemm_pst)(GEMM_ARGUMENTS);       // unblocked; for the set's other kernels, so it is not dispatched
};
struct Level3 {
  LEVEL3_KERNELS(KERNEL_MEMBER)
};
#undef KERNEL_MEMBER

#define KERNEL_SET(set)       \
  namespace set {             \
  extern const Level1 level1; \
  extern const Level2 level2; \
  extern const Gemm gemm;     \
  extern const Level3 level3; \
  }
KERNEL_SETS(KERNEL_SET)
#undef KERNEL_SET

}  // namespace blas
