// The matrix product of one kernel set; built once for each set, with the set's folder on the include path.
#include <cmath>
#include <utility>
#include <vector>
#include "blas/kernel/kernels.hpp"
#include "set.hpp"
namespace {
#include "../../../../tests/support/plain.hpp"
}

constinit const blas::Gemm blas::SET::gemm{
    .xdgemm = plain::xdgemm,
    .xdgemm_bdz = plain::xdgemm,
    .xdgemm_hi_thr_bdz = plain::xdgemm,
    .xdgemm0_brc = plain::xdgemm,
    .xdgemm1_1_brc = plain::xdgemm,
    .dgemm_mscale =
        [](idx m, idx n, double beta, DMat c) {
          for (idx j = 1; j <= n; ++j)
            for (idx i = 1; i <= m; ++i) plain::scale(beta, c(i, j));
        },
};
