// LAPACK kernels made for each processor come in tables of functions, like those of the BLAS kernel sets. A
// table has a header in this folder that lists it, a kernel a line with its result and its parameters,
//
//   #define NORM_KERNELS(K) K(xdlange, double, char norm, idx m, idx n, CMat a, DArray work) ...
//   LAPACK_TABLE(Norms, norms, NORM_KERNELS)
//
// and a unit in common/ that fills it, ps::SET::norms, and is compiled once for each set. The routines call
// ps::xdlange(...), which goes to the kernel of this processor.
#pragma once

#include "base/dispatch.hpp"
#include "lapack/base/check.hpp"

// In the order of the processor codes. A reproducibility mode keeps the kernels of its code.
#define LAPACK_KERNEL_SETS(S, ...) \
  S(def, __VA_ARGS__)              \
  S(tolv, __VA_ARGS__)             \
  S(brak, __VA_ARGS__)             \
  S(brak3, __VA_ARGS__) S(avx, __VA_ARGS__) S(avx2, __VA_ARGS__) S(avx512_orq, __VA_ARGS__)

namespace lapack::ps {

template <class Table>
const Table& of_this_processor(std::initializer_list<const Table*> sets) {
  const auto code = static_cast<std::uint32_t>(serv::cpu_detect());
  if (code >= sets.size()) serv::unsupported_cpu();
  return *sets.begin()[code];
}

}  // namespace lapack::ps

#define PS_MEMBER(name, result, ...) result (*name)(__VA_ARGS__);
#define PS_CALLABLE(name, ...) inline constexpr Dispatch<&Table::name> name{};
#define PS_DECLARE(set, Type, table) \
  namespace set {                    \
  extern const Type table;           \
  }
#define PS_ADDRESS(set, table) &lapack::ps::set::table,

#define LAPACK_TABLE(Type, table, KERNELS)                                         \
  namespace lapack::ps {                                                           \
  struct Type {                                                                    \
    KERNELS(PS_MEMBER)                                                             \
  };                                                                               \
  LAPACK_KERNEL_SETS(PS_DECLARE, Type, table)                                      \
  }                                                                                \
  template <>                                                                      \
  inline const lapack::ps::Type& kernel_table() {                                  \
    return lapack::ps::of_this_processor({LAPACK_KERNEL_SETS(PS_ADDRESS, table)}); \
  }                                                                                \
  namespace lapack::ps::inline of_##table {                                        \
    using Table = Type;                                                            \
    KERNELS(PS_CALLABLE)                                                           \
  }
