// Level 2 of one kernel set; built once for each set, with the set's folder on the include path.
#include "blas/kernel/common/level2/gemv.hpp"
#include "blas/kernel/common/level2/general_band.hpp"
#include "blas/kernel/common/level2/ger.hpp"
#include "blas/kernel/common/level2/rank_update.hpp"
#include "blas/kernel/common/level2/symmetric.hpp"
#include "blas/kernel/common/level2/triangular_product.hpp"
#include "blas/kernel/common/level2/triangular_solve.hpp"
#include "blas/kernel/common/names.hpp"

constinit const blas::Level2 blas::SET::level2 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL2_KERNELS(ENTRY)
};

#define NAMED(name, count, ...) NAME(name, count, ::name)
LEVEL2_ROUTINES(NAMED)
NAME(dger, 9, ::xdger)
#define LEVEL2
#include "names.inc"
