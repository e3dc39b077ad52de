// The BLAS as the rest of the library calls it: by value, over views. dgemm and its like use the cores
// that the caller allows; xdgemm and its like, and the routines without such a twin, run on the calling
// thread with the processor's kernel.
#pragma once

#include "base/dispatch.hpp"
#include "blas/drivers.hpp"
#include "blas/kernel/kernels.hpp"

template <>
const blas::Level1& kernel_table();
template <>
const blas::Level2& kernel_table();
template <>
const blas::Gemm& kernel_table();
template <>
const blas::Level3& kernel_table();

namespace blas {

#define CALLABLE1(name, ...) inline constexpr Dispatch<&Level1::name> name{};
#define CALLABLE2(name, ...) inline constexpr Dispatch<&Level2::name> name{};
#define CALLABLE3(name, ...) inline constexpr Dispatch<&Level3::name> name{};
#define CALLABLE_GEMM(name, ...) inline constexpr Dispatch<&Gemm::name> name{};
LEVEL1_KERNELS(CALLABLE1)
LEVEL2_KERNELS(CALLABLE2)
LEVEL3_KERNELS(CALLABLE3)
GEMM_KERNELS(CALLABLE_GEMM)
GEMM_DESCRIPTOR_KERNELS(CALLABLE_GEMM)
CALLABLE_GEMM(xdgemm_call)
#undef CALLABLE1
#undef CALLABLE2
#undef CALLABLE3
#undef CALLABLE_GEMM

}  // namespace blas
