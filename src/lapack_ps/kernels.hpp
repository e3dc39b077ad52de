// LAPACK kernels made for each processor: tables of functions like those of the BLAS kernel sets, with one
// unit in lapack_ps/common for each table. A line gives the name, the number of arguments at the by-address
// border, the result and the C++ parameters.
#pragma once

#include "lapack/base/check.hpp"

#define NORM_KERNELS(K)                                               \
  K(xdlange, 6, double, char norm, idx m, idx n, CMat a, DArray work) \
  K(xdlansy, 6, double, char norm, char uplo, idx n, CMat a, DArray work)

#define SMALL_KERNELS(K) K(dgetc2, 6, Info, idx n, DMat a, Array<idx> ipiv, Array<idx> jpiv)

// The innermost steps of the LU factorization; they have no outer forms.
#define LU_KERNELS(K)                                                                            \
  /* Factors m >= n rows of up to leaf_columns columns; the first zero on the diagonal, or 0. */ \
  K(lu_leaf, 0, idx, idx m, idx n, DMat a, Array<idx> ipiv)                                      \
  /* What a factored panel l, m x k, does to n columns beside it that have its interchanges. */  \
  K(lu_update, 0, void, idx m, idx n, idx k, CMat l, DMat b)

// Each table with its type, its name in a set and its kernels.
#define LAPACK_TABLES(T) T(Norms, norms, NORM_KERNELS) T(Small, small, SMALL_KERNELS) T(Lu, lu, LU_KERNELS)

// In the order of the processor codes. A reproducibility mode keeps the kernels of its code.
#define LAPACK_KERNEL_SETS(S, ...) \
  S(def, __VA_ARGS__)              \
  S(tolv, __VA_ARGS__)             \
  S(brak, __VA_ARGS__)             \
  S(brak3, __VA_ARGS__) S(avx, __VA_ARGS__) S(avx2, __VA_ARGS__) S(avx512_orq, __VA_ARGS__)

namespace lapack::ps {

inline constexpr int leaf_columns = 10;
inline constexpr int panel_unit = 8, thin_panel = 96;  // lu_update takes multiples of the one up to the other

#define KERNEL_MEMBER(name, slots, result, ...) result (*name)(__VA_ARGS__);
#define TABLE_TYPE(Type, table, KERNELS) \
  struct Type {                          \
    KERNELS(KERNEL_MEMBER)               \
  };
LAPACK_TABLES(TABLE_TYPE)
#undef TABLE_TYPE
#undef KERNEL_MEMBER

#define SET_TABLE(Type, table, KERNELS) extern const Type table;
#define KERNEL_SET(set, ...) \
  namespace set {            \
  LAPACK_TABLES(SET_TABLE)   \
  }
LAPACK_KERNEL_SETS(KERNEL_SET)
#undef KERNEL_SET
#undef SET_TABLE

}  // namespace lapack::ps
