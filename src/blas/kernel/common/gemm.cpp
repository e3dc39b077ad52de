// The matrix product of one kernel set; built once for each set, with the set's folder on the include path.
#include "gemm_facts.hpp"

constinit const blas::Gemm blas::SET::gemm {
#define ENTRY(name, ...) .name = Product::name,
  GEMM_KERNELS(ENTRY)
  GEMM_DESCRIPTOR_KERNELS(ENTRY)
};
