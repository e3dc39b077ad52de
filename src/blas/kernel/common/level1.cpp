// Level 1 of one kernel set; built once for each set, with the set's folder on the include path.
#include "blas/kernel/common/level1/dot.hpp"
#include "blas/kernel/common/level1/largest.hpp"
#include "blas/kernel/common/level1/norm.hpp"
#include "blas/kernel/common/level1/rotate.hpp"
#include "blas/kernel/common/level1/vector.hpp"
#include "blas/kernel/common/names.hpp"

constinit const blas::Level1 blas::SET::level1 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL1_KERNELS(ENTRY)
};

#define NAMED(name, count, ...) NAME(name, count, ::name)
LEVEL1_KERNELS(NAMED)
