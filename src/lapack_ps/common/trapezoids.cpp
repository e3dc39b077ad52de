#include "lapack_ps/trapezoids.hpp"
#include "lapack_ps/common/entrywise.hpp"

namespace {

void dlacpy2(char uplo, idx m, idx n, CMat a, double alpha, DMat b, double beta) {
  if (!is_any(uplo, "UL")) return;
  for (idx j = 1; j <= n; ++j) {
    const idx first = is(uplo, 'U') ? 1 : j, last = is(uplo, 'U') ? min(j, m) : m;
    entrywise(last - first + 1, [&]<int L>(idx i) INLINED {
      double* const to = &b(first + i, j);
      store<L>(to, madd(splat<L>(beta), load<L>(to), alpha * load<L>(&a(first + i, j))));
    });
  }
}

}  // namespace

constinit const lapack::ps::Trapezoids lapack::ps::SET::trapezoids{.dlacpy2 = ::dlacpy2};
