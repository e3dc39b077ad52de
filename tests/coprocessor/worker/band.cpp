// The products of the reduction to band form. The task runs through all panels, in turns with the host.
#include <atomic>
#include <thread>

#include "worker.hpp"

extern "C" void dsymm_(), dsyr2k_();

namespace coprocessor {
namespace {

const Worker band("dsyrdb_worker", 256, 5, [](const Task& t) {
  t.letter(0, "NVU");
  const char uplo = t.letter(8, "UL");
  const int n = t.integer(16), kd = t.integer(24), lda = t.integer(32), ld = t.integer(40), w = t.integer(56);
  require(t.integer(64) == n && w >= 1 && w <= kd, "a wrong order or width");
  const std::atomic_ref control(*t.array<std::int64_t>(0, 1));
  double *a = t.matrix(1, n, n, lda), *product = t.matrix(2, n, w, ld);
  const double *v = t.matrix(3, n, w, ld), *y = t.matrix(4, n, w, ld);
  const bool lower = uplo == 'L';
  // m is the order of the part still to be updated, and rest its first element. For n = 10, kd =
  // 3, w = 3, lower takes j = 1 and 4 with m = 7 and 4, from diagonal elements 4 and 7; upper
  // takes j = 8 and 5 with the same m, from the matrix's start.
  for (int j = lower ? 1 : n - w + 1; lower ? j < n - kd : j >= kd - w + 3; j += lower ? w : -w) {
    const int m = lower ? n - j - kd + 1 : j + w - kd - 1;
    double* rest = lower ? a + (j + kd - 1) * (std::int64_t{lda} + 1) : a;
    // The host gives a turn by storing j - 1 and sees it done at -j. Both calls wait for j - 1, so
    // the host must store it twice for a panel.
    const auto in_turn = [&](const auto&... call) {
      while (control != j - 1) std::this_thread::yield();
      fortran::call(call...);
      control = -j;
    };
    in_turn(&dsymm_, 'L', uplo, m, w, 1.0, rest, lda, y, ld, 0.0, product, ld);
    in_turn(&dsyr2k_, uplo, 'N', m, w, -1.0, v, ld, product, ld, 1.0, rest, lda);
  }
});

}  // namespace
}  // namespace coprocessor
