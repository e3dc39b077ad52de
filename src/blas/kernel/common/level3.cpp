// Level 3 of one kernel set but for the matrix product; built once for each set, with the set's folder on
// the include path.
#include "blas/kernel/common/sym_product.hpp"
#include "blas/kernel/common/sym_update.hpp"
#include "blas/kernel/common/tri_walk.hpp"
#include "blas/kernel/kernels.hpp"
#include "set.hpp"

constinit const blas::Level3 blas::SET::level3 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL3_KERNELS(ENTRY)
};
