// Reserved names that do nothing: other precisions, and variants that the set at hand does not have. A host
// that links against one of them finds it. Each reads no argument and returns 0, which those who expect no
// result never see.
#include "blas/kernel/common/names.hpp"

#define EMPTY(name) \
  EXPORT std::int64_t SYMBOL(name)() { return 0; }

// clang-format off
// Of the sets without a descriptor. p is the letter of a precision.
#define NO_DESCRIPTOR_AREAS(p) \
  EMPTY(p##gemm_get_blks_size) EMPTY(p##gemm_get_bufs) EMPTY(p##gemm_free_bufs) \
  EMPTY(p##gemm_get_kernel) EMPTY(p##gemm_num_kernels)
#define NO_PRECISION(p) \
  NO_DESCRIPTOR_AREAS(p) \
  EMPTY(p##gemm_zero_desc) EMPTY(p##gemm_get_optimal_kernel) EMPTY(p##gemm_set_blks_size) \
  EMPTY(p##gemm_get_bufs_size) EMPTY(x##p##gemm_par) EMPTY(p##syrk_pst) EMPTY(x##p##trmv_in_thread)
#define EMPTY_IN_BASELINE_SETS \
  NO_DESCRIPTOR_AREAS(d) NO_PRECISION(s) NO_PRECISION(c) NO_PRECISION(z) \
  EMPTY(ssyrk_4k) EMPTY(cherk_pst) EMPTY(zherk_pst) EMPTY(xssyr_in_thread) EMPTY(xssyr2_in_thread) \
  EMPTY(dsyrk_4k) EMPTY(dsyrk_pst) EMPTY(xdtrmv_in_thread) EMPTY(xdsyr_in_thread) EMPTY(xdsyr2_in_thread)

// Of the variants for other processors.
#define NO_BRC_FRAMES \
  EMPTY(xdgemm0_1_brc) EMPTY(xsgemm0_brc) EMPTY(xdgemm0_brc) EMPTY(xdgemm1_1_brc) \
  EMPTY(dgemm_blk_info_0_brc) EMPTY(dgemm_blk_info_1_brc)
#define NO_AREAS(p) EMPTY(p##gemm_getbufs) EMPTY(p##gemm_freebufs)
#define NO_OVK_COPIES(p) \
  EMPTY(p##gemm_copyan_ovk) EMPTY(p##gemm_copyat_ovk) EMPTY(p##gemm_copybn_ovk) EMPTY(p##gemm_copybt_ovk)
#define NO_COMPLEX_OVK_COPIES(p) NO_OVK_COPIES(p) EMPTY(p##gemm_copyac_ovk) EMPTY(p##gemm_copybc_ovk)
#define EMPTY_IN_WIDE_SETS \
  NO_BRC_FRAMES EMPTY(dgemm_mscale_brc) EMPTY(xdgemm_1) NO_OVK_COPIES(s) NO_OVK_COPIES(d) \
  NO_COMPLEX_OVK_COPIES(c) NO_COMPLEX_OVK_COPIES(z) NO_AREAS(c) NO_AREAS(z)
// clang-format on

#define EMPTY_NAMES
#include "names.inc"
