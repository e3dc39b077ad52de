// The by-address names inside the library, with 64-bit integers: jorv_blas_<name> for the drivers and for
// the processor's kernels.
#include "base/edge.hpp"
#include "blas/blas.hpp"
#include "blas/kernel/descriptor_names.hpp"

#define DRIVER(name, count) BY_ADDRESS(jorv_blas_##name, count, blas::name, idx)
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

#define DISPATCHED(name, count, ...) BY_ADDRESS(jorv_blas_##name, count, blas::name, idx)
LEVEL1_KERNELS(DISPATCHED)
LEVEL2_ROUTINES(DISPATCHED)
LEVEL2_DRIVEN(DISPATCHED)
BY_ADDRESS(jorv_blas_dger, 9, blas::xdger, idx)
LEVEL3_KERNELS(DISPATCHED)
GEMM_KERNELS(DISPATCHED)
#define SYMBOL(name) jorv_blas_##name
DESCRIPTOR_NAMES(SYMBOL, blas)
