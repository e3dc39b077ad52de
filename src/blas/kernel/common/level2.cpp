// Level 2 of one kernel set; built once for each set, with the set's folder on the include path.
#include "blas/kernel/common/gemv.hpp"
#include "blas/kernel/common/general_band.hpp"
#include "blas/kernel/common/ger.hpp"
#include "blas/kernel/common/rank_update.hpp"
#include "blas/kernel/common/symmetric.hpp"
#include "blas/kernel/common/triangular_product.hpp"
#include "blas/kernel/common/triangular_solve.hpp"
#include "blas/kernel/kernels.hpp"

constinit const blas::Level2 blas::SET::level2{
#define ENTRY(name, ...) .name = ::name,
    LEVEL2_KERNELS(ENTRY)};
