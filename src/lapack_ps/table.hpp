// LAPACK kernels made for each processor come in tables of functions, like those of the BLAS kernel sets. A
// table has a header in this folder that lists it, a kernel a line with its result and its parameters,
//
//   #define NORM_KERNELS(K) K(xdlange, double, char norm, idx m, idx n, CMat a, DArray work) ...
//   LAPACK_TABLE(Norms, norms, NORM_KERNELS)
//
// and a unit in common/ that fills it, ps::SET::norms, and is compiled once for each set. The routines call
// ps::xdlange(...), which goes to the kernel of this processor. A reproducibility mode keeps the kernels of
// its code.
#pragma once

#include "base/dispatch.hpp"
#include "lapack/base/check.hpp"
#include "serv/sets.hpp"

#define PS_MEMBER(name, result, ...) result (*name)(__VA_ARGS__);
#define PS_CALLABLE(name, ...) inline constexpr Dispatch<&Table::name> name{};
#define PS_DECLARE(set, Type, table) \
  namespace set {                    \
  extern const Type table;           \
  }
#define PS_ADDRESS(set, table) &lapack::ps::set::table,

#define LAPACK_TABLE(Type, table, KERNELS)                                 \
  namespace lapack::ps {                                                   \
  struct Type {                                                            \
    KERNELS(PS_MEMBER)                                                     \
  };                                                                       \
  PROCESSOR_SETS(PS_DECLARE, Type, table)                                  \
  }                                                                        \
  template <>                                                              \
  inline const lapack::ps::Type& kernel_table() {                          \
    return serv::of_this_processor({ PROCESSOR_SETS(PS_ADDRESS, table) }); \
  }                                                                        \
  namespace lapack::ps::inline of_##table {                                \
    using Table = Type;                                                    \
    KERNELS(PS_CALLABLE)                                                   \
  }
