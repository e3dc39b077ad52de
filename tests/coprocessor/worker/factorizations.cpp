// What a factored panel does to the columns on a card.
#include "worker.hpp"

extern "C" void dgemm_(), dtrsm_(), dlaswp_(), dlarfb_();

namespace coprocessor {
namespace {

using fortran::call;
using std::int64_t;

// Sums the updates of each bundle, from its first row down and in the form of L for both triangles.
const Worker cholesky("dpotrf_worker", 256, 4, [](const Task& t) {
  const bool lower = t.letter(0, "UL") == 'L';
  const char ta = t.letter(8, lower ? "N" : "C"), tb = t.letter(16, lower ? "C" : "N");
  const int nb = t.integer(24), m = t.integer(32), lda = t.integer(48), ldc = t.integer(64);
  const int last = t.integer(72), first = t.integer(80);
  // The panel is both factors of the product, so its two leading dimensions must agree.
  require(first >= 1 && first <= last && lda == t.integer(56), "no bundle, or two panels");
  const int64_t *starts = t.array<int64_t>(2, last), *widths = t.array<int64_t>(3, last);
  require(t.integer(40) == nb * widths[first - 1], "a wrong width");
  const double* panel = lower ? t.matrix(0, m, nb, lda) : t.matrix(0, nb, m, lda);
  // With nb = 64, starts 0 and 4 and widths 2 and 2, the bundles are 128 wide. The first goes to
  // row 0, column 0, the second to row 256, column 128: rows follow starts, counted from the first
  // bundle, while columns are packed side by side.
  for (int b = first - 1, column = 0; b < last; column += nb * int(widths[b++])) {
    const int top = nb * int(starts[b] - starts[first - 1]), width = nb * int(widths[b]);
    require(top >= 0 && width > 0 && top + width <= m, "a bundle outside the matrix");
    // A bundle's part begins top rows down in a lower panel, but top columns along in an upper
    // one, which is stored transposed.
    const double* rows = panel + (lower ? top : int64_t{top} * lda);
    // The checked shape grows with the bundles and covers the columns up to this one's last.
    double* sums = t.matrix(1, m, column + width, ldc) + top + int64_t{column} * ldc;
    call(dgemm_, ta, tb, m - top, width, nb, -1.0, rows, lda, rows, lda, t.real(128), sums, ldc);
  }
});

const Worker lu("jorv_lapack_dgetrf_worker", 128, 7, [](const Task& t) {
  const auto at = [&](int byte) { return t.integer(byte); };
  const int first = at(96), last = at(104), rows = at(120);
  const int64_t* wide = t.array<int64_t>(1, last);
  // Entries before first stay 0; dlaswp reads just those from first to last. Pivots count from 1,
  // and row i may be swapped with itself or a later row.
  std::vector<int> pivots(last);
  for (int i = first; i <= last; ++i) {
    require(wide[i - 1] >= i && wide[i - 1] <= rows, "a pivot outside its column");
    pivots[i - 1] = int(wide[i - 1]);
  }
  // Rows are swapped first, then the unit lower triangle is solved for the block of U, then the
  // rest is updated: the usual order of a right-looking LU step.
  call(dlaswp_, at(80), t.matrix(0, rows, at(80), at(88)), at(88), first, last, pivots, 1);
  call(dtrsm_, 'L', 'L', 'N', 'U', at(48), at(56), 1.0, t.matrix(2, at(48), at(48), at(64)), at(64),
       t.matrix(3, at(48), at(56), at(72)), at(72));
  // With no rows left below the panel there is nothing to update, and bytes 0 to 47 with handles 4
  // to 6 stay unread.
  if (at(112) >= rows) return;
  const int n = at(0), m = at(8), k = at(16);
  call(dgemm_, 'N', 'N', m, n, k, -1.0, t.matrix(4, m, k, at(24)), at(24), t.matrix(5, k, n, at(32)), at(32),
       1.0, t.matrix(6, m, n, at(40)), at(40));
});

// The letters allow one case: the transposed block reflector from the left, forward and stored by
// columns. Hence V is m by k and the workspace n by k.
const Worker qr("jorv_lapack_dlarfb_worker", 256, 4, [](const Task& t) {
  const int m = t.integer(32), n = t.integer(40), k = t.integer(48);
  const int ldv = t.integer(56), ldt = t.integer(64), ldc = t.integer(72), ldwork = t.integer(80);
  call(dlarfb_, t.letter(0, "L"), t.letter(8, "T"), t.letter(16, "F"), t.letter(24, "C"), m, n, k,
       t.matrix(0, m, k, ldv), ldv, t.matrix(1, k, k, ldt), ldt, t.matrix(2, m, n, ldc), ldc,
       t.matrix(3, n, k, ldwork), ldwork);
});

}  // namespace
}  // namespace coprocessor
