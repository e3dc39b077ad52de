// Level 1 of one kernel set; built once for each set, with the set's folder on the include path.
#include "blas/kernel/common/dot.hpp"
#include "blas/kernel/common/norms.hpp"
#include "blas/kernel/common/rotate.hpp"
#include "blas/kernel/common/vector.hpp"
#include "blas/kernel/kernels.hpp"

constinit const blas::Level1 blas::SET::level1 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL1_KERNELS(ENTRY)
};
