// The per-processor kernels as the LAPACK routines call them.
#pragma once

#include "base/dispatch.hpp"
#include "lapack_ps/kernels.hpp"

template <>
const lapack::ps::Norms& kernel_table();

namespace lapack::ps {

#define CALLABLE(name, ...) inline constexpr Dispatch<&Norms::name> name{};
NORM_KERNELS(CALLABLE)
#undef CALLABLE

}  // namespace lapack::ps
