// Level 3 of one kernel set but for the matrix product; built once for each set, with the set's folder on
// the include path.
#include "blas/kernel/common/level3/sym_product.hpp"
#include "blas/kernel/common/level3/sym_update.hpp"
#include "blas/kernel/common/level3/tri_inner.hpp"
#include "blas/kernel/common/names.hpp"
#include "set.hpp"

constinit const blas::Level3 blas::SET::level3 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL3_KERNELS(ENTRY)
};

#define NAMED(name, count, ...) NAME(name, count, ::name)
LEVEL3_ROUTINES(NAMED)
#define LEVEL3
#include "names.inc"
