// The per-processor kernels as the LAPACK routines call them: ps::xdlange(...).
#pragma once

#include "base/dispatch.hpp"
#include "lapack_ps/kernels.hpp"

#define CALLABLE(name, ...) inline constexpr Dispatch<&Table::name> name{};
#define CALLABLES(Type, table, KERNELS)     \
  template <>                               \
  const lapack::ps::Type& kernel_table();   \
  namespace lapack::ps::inline of_##table { \
    using Table = Type;                     \
    KERNELS(CALLABLE)                       \
  }
LAPACK_TABLES(CALLABLES)
#undef CALLABLES
#undef CALLABLE
