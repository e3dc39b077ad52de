// LAPACK kernels made for each processor: tables of functions like those of the BLAS kernel sets, with one
// unit in lapack_ps/common for each table. A line gives the name, the number of arguments at the by-address
// border, the result and the C++ parameters.
#pragma once

#include "lapack/base/check.hpp"

#define NORM_KERNELS(K)                                               \
  K(xdlange, 6, double, char norm, idx m, idx n, CMat a, DArray work) \
  K(xdlansy, 6, double, char norm, char uplo, idx n, CMat a, DArray work)

#define SMALL_KERNELS(K) K(dgetc2, 6, Info, idx n, DMat a, Array<idx> ipiv, Array<idx> jpiv)

// The LU factorization of up to leaf_columns columns; the first zero on the diagonal of U, or 0.
#define LU_KERNELS(K) K(lu_leaf, 5, idx, idx m, idx n, DMat a, Array<idx> ipiv)

namespace lapack::ps {

inline constexpr int leaf_columns = 10;

#define KERNEL_MEMBER(name, slots, result, ...) result (*name)(__VA_ARGS__);
struct Norms {
  NORM_KERNELS(KERNEL_MEMBER)
};
struct Small {
  SMALL_KERNELS(KERNEL_MEMBER)
};
struct Lu {
  LU_KERNELS(KERNEL_MEMBER)
};
#undef KERNEL_MEMBER

// In the order of the processor codes. A reproducibility mode keeps the kernels of its code.
#define LAPACK_KERNEL_SETS(S) S(def) S(tolv) S(brak) S(brak3) S(avx) S(avx2) S(avx512_orq)
#define KERNEL_SET(set)     \
  namespace set {           \
  extern const Norms norms; \
  extern const Small small; \
  extern const Lu lu;       \
  }
LAPACK_KERNEL_SETS(KERNEL_SET)
#undef KERNEL_SET

}  // namespace lapack::ps
