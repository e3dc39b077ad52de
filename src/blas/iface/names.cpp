// The by-address names inside the library, with 64-bit integers: jorv_blas_<name> for the drivers and for
// the processor's kernels, jorv_blas_<set>_<name> for the kernels of each set.
#include "base/edge.hpp"
#include "blas/blas.hpp"

#define DRIVER(name, count) BY_ADDRESS(jorv_blas_##name, count, blas::name, edge::Internal)
DRIVER(ddot, 5)
DRIVER(dsdot, 5)
DRIVER(daxpy, 6)
DRIVER(dcopy, 5)
DRIVER(dswap, 5)
DRIVER(drot, 7)
DRIVER(dgemv, 11)
DRIVER(dsymv, 10)
DRIVER(dsyr, 7)
DRIVER(dsyr2, 9)
DRIVER(dtrmv, 8)
DRIVER(dtrsv, 8)
DRIVER(dgemm, 13)
DRIVER(dsymm, 12)
DRIVER(dsyrk, 10)
DRIVER(dsyr2k, 12)
DRIVER(dtrmm, 11)
DRIVER(dtrsm, 11)

// The product by its descriptor takes a few of its arguments by value here too.
#define DESCRIPTOR_NAMES(prefix, kernels)                                                             \
  EXPORT std::int32_t prefix##dgemm_api_support() { return kernels dgemm_api_support(); }             \
  EXPORT void prefix##dgemm_zero_desc(GemmDescriptor* desc) { kernels dgemm_zero_desc(*desc); }       \
  EXPORT void prefix##dgemm_get_optimal_kernel(GemmDescriptor* desc) {                                \
    kernels dgemm_get_optimal_kernel(*desc);                                                          \
  }                                                                                                   \
  EXPORT void prefix##dgemm_set_blks_size(idx mb, idx nb, idx kb, GemmDescriptor* desc) {             \
    kernels dgemm_set_blks_size(mb, nb, kb, *desc);                                                   \
  }                                                                                                   \
  EXPORT std::int32_t prefix##dgemm_get_bufs_size(std::int32_t code, std::int32_t mode, const idx* m, \
                                                  const idx* n, const idx* k, GemmDescriptor* desc) { \
    return kernels dgemm_get_bufs_size(code, mode, *m, *n, *k, *desc);                                \
  }                                                                                                   \
  EXPORT std::int32_t prefix##xdgemm_par(PARAMETERS_13, std::int32_t version, GemmDescriptor* desc) { \
    void* const p[]{ARGUMENTS_13};                                                                    \
    const auto call = [&](GEMM_ARGUMENTS) {                                                           \
      return kernels xdgemm_par(ta, tb, m, n, k, alpha, a, b, beta, c, version, *desc);               \
    };                                                                                                \
    return edge::Of<decltype(call)>::call<edge::Internal>(call, p);                                   \
  }

#define DISPATCHED(name, count, ...) BY_ADDRESS(jorv_blas_##name, count, blas::name, edge::Internal)
LEVEL1_KERNELS(DISPATCHED)
LEVEL2_KERNELS(DISPATCHED)
LEVEL3_KERNELS(DISPATCHED)
GEMM_KERNELS(DISPATCHED)
DESCRIPTOR_NAMES(jorv_blas_, blas::)

// The tables' macros take the name of a macro, so the set it works for stands in SET_NAME.
#define KERNEL_NAME(set, table, name, count) \
  BY_ADDRESS(jorv_blas_##set##_##name, count, blas::set::table.name, edge::Internal)
#define KERNEL_NAME_OF(set, table, name, count) KERNEL_NAME(set, table, name, count)
#define NAME1(name, count, ...) KERNEL_NAME_OF(SET_NAME, level1, name, count)
#define NAME2(name, count, ...) KERNEL_NAME_OF(SET_NAME, level2, name, count)
#define NAME3(name, count, ...) KERNEL_NAME_OF(SET_NAME, level3, name, count)
#define NAME_GEMM(name, count, ...) KERNEL_NAME_OF(SET_NAME, gemm, name, count)
#define NAMES           \
  LEVEL1_KERNELS(NAME1) \
  LEVEL2_KERNELS(NAME2) \
  LEVEL3_KERNELS(NAME3) \
  GEMM_KERNELS(NAME_GEMM)

#define SET_NAME def
NAMES DESCRIPTOR_NAMES(jorv_blas_def_, blas::def::gemm.)
#undef SET_NAME
#define SET_NAME cnr_def
    NAMES DESCRIPTOR_NAMES(jorv_blas_cnr_def_, blas::cnr_def::gemm.)
#undef SET_NAME
#define SET_NAME tolv
        NAMES DESCRIPTOR_NAMES(jorv_blas_tolv_, blas::tolv::gemm.)
#undef SET_NAME
#define SET_NAME brak
            NAMES DESCRIPTOR_NAMES(jorv_blas_brak_, blas::brak::gemm.)
#undef SET_NAME
#define SET_NAME brak3
                NAMES DESCRIPTOR_NAMES(jorv_blas_brak3_, blas::brak3::gemm.)
#undef SET_NAME
#define SET_NAME avx
                    NAMES DESCRIPTOR_NAMES(jorv_blas_avx_, blas::avx::gemm.)
#undef SET_NAME
#define SET_NAME avx2
                        NAMES DESCRIPTOR_NAMES(jorv_blas_avx2_, blas::avx2::gemm.)
#undef SET_NAME
#define SET_NAME avx512_orq
                            NAMES DESCRIPTOR_NAMES(jorv_blas_avx512_orq_, blas::avx512_orq::gemm.)
#undef SET_NAME
