// The four level-3 workers.
#include "worker.hpp"

extern "C" void dgemm_(), dtrsm_(), dtrmm_(), dsymm_();

namespace coprocessor {
namespace {

const Worker gemm("jorv_blas_dgemm_ao_worker", 72, 3, [](const Task& t) {
  const char ta = t.letter(0, "NTC"), tb = t.letter(1, "NTC");
  const int m = t.integer(8), n = t.integer(16), k = t.integer(24);
  const int lda = t.integer(40), ldb = t.integer(48), ldc = t.integer(64);
  require(t.real(56) == 0, "beta is not 0");
  // A and B are checked in the shape they are stored in. With ta = 'T', m = 2 and k = 3, A is 3 by
  // 2 and lda must be at least 3.
  fortran::call(
      dgemm_, ta, tb, m, n, k, t.real(32), ta == 'N' ? t.matrix(0, m, k, lda) : t.matrix(0, k, m, lda), lda,
      tb == 'N' ? t.matrix(1, k, n, ldb) : t.matrix(1, n, k, ldb), ldb, 0.0, t.matrix(2, m, n, ldc), ldc);
});

template <void (*routine)()>
void triangular(const Task& t) {
  // The triangle has the order of the side it stands on: for m = 4 and n = 2 it is 4 by 4 on the
  // left and 2 by 2 on the right. The message puts the transposition at byte 1 and the triangle at
  // byte 2, the routines want them the other way round, hence 2 before 1 in the call.
  const char side = t.letter(0, "LR");
  const int m = t.integer(8), n = t.integer(16), k = side == 'L' ? m : n, lda = t.integer(48),
            ldb = t.integer(56);
  fortran::call(routine, side, t.letter(2, "UL"), t.letter(1, "NTC"), t.letter(3, "NU"), m, n, t.real(32),
                t.matrix(0, k, k, lda), lda, t.matrix(1, m, n, ldb), ldb);
}
const Worker trsm("jorv_blas_dtrsm_ao_worker", 80, 2, triangular<dtrsm_>);
const Worker trmm("jorv_blas_dtrmm_ao_worker", 80, 2, triangular<dtrmm_>);

// Unlike in the general product, beta comes from the message, at byte 40, and may be other than 0,
// so C can be input as well as output.
const Worker symm("jorv_blas_dsymm_ao_worker", 80, 3, [](const Task& t) {
  const char side = t.letter(0, "LR");
  const int m = t.integer(8), n = t.integer(16), k = side == 'L' ? m : n;
  const int lda = t.integer(48), ldb = t.integer(56), ldc = t.integer(64);
  fortran::call(dsymm_, side, t.letter(2, "UL"), m, n, t.real(32), t.matrix(0, k, k, lda), lda,
                t.matrix(1, m, n, ldb), ldb, t.real(40), t.matrix(2, m, n, ldc), ldc);
});

}  // namespace
}  // namespace coprocessor
