// The per-processor kernels as the LAPACK routines call them.
#pragma once

#include "base/dispatch.hpp"
#include "lapack_ps/kernels.hpp"

template <>
const lapack::ps::Norms& kernel_table();
template <>
const lapack::ps::Small& kernel_table();
template <>
const lapack::ps::Lu& kernel_table();

namespace lapack::ps {

#define CALLABLE_NORM(name, ...) inline constexpr Dispatch<&Norms::name> name{};
#define CALLABLE_SMALL(name, ...) inline constexpr Dispatch<&Small::name> name{};
#define CALLABLE_LU(name, ...) inline constexpr Dispatch<&Lu::name> name{};
NORM_KERNELS(CALLABLE_NORM)
SMALL_KERNELS(CALLABLE_SMALL)
LU_KERNELS(CALLABLE_LU)
#undef CALLABLE_NORM
#undef CALLABLE_SMALL
#undef CALLABLE_LU

}  // namespace lapack::ps
