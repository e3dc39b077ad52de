// The product by its descriptor takes a few of its arguments by value at the by-address border too.
#pragma once

#include "base/edge.hpp"
#include "blas/kernel/kernels.hpp"

// symbol(name) is exported and calls scope::name.
#define DESCRIPTOR_NAMES(symbol, scope)                                                               \
  EXPORT std::int32_t symbol(dgemm_api_support)() { return scope::dgemm_api_support(); }              \
  EXPORT void symbol(dgemm_zero_desc)(GemmDescriptor * desc) { scope::dgemm_zero_desc(*desc); }       \
  EXPORT void symbol(dgemm_get_optimal_kernel)(GemmDescriptor * desc) {                               \
    scope::dgemm_get_optimal_kernel(*desc);                                                           \
  }                                                                                                   \
  EXPORT void symbol(dgemm_set_blks_size)(idx mb, idx nb, idx kb, GemmDescriptor * desc) {            \
    scope::dgemm_set_blks_size(mb, nb, kb, *desc);                                                    \
  }                                                                                                   \
  EXPORT std::int32_t symbol(dgemm_get_bufs_size)(std::int32_t code, std::int32_t mode, const idx& m, \
                                                  const idx& n, const idx& k, GemmDescriptor& desc) { \
    return scope::dgemm_get_bufs_size(code, mode, m, n, k, desc);                                     \
  }                                                                                                   \
  EXPORT std::int32_t symbol(xdgemm_par)(PARAMETERS_13, std::int32_t version, GemmDescriptor* desc) { \
    void* const p[]{ARGUMENTS_13};                                                                    \
    const auto call = [&](GEMM_ARGUMENTS) {                                                           \
      return scope::xdgemm_par(ta, tb, m, n, k, alpha, a, b, beta, c, version, *desc);                \
    };                                                                                                \
    return edge::Of<decltype(call)>::call<idx>(call, p);                                              \
  }
