#include "lapack/kernel/lu/lu.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

constexpr idx worth_parts = 128;  // more columns than these

// Each interchange is done in several columns, so that their cache misses overlap. The rows begin at `row`
// and go up or down; pivots(k) belongs to the k-th of them.
template <int columns>
void interchange(DMat a, idx count, idx row, idx direction, Vec<const idx> pivots) {
  for (idx k = 1; k <= count; ++k, row += direction) {
    const idx other = pivots(k);
    for (int j = 1; j <= columns; ++j) {
      const double moved = a(row, j);
      a(row, j) = a(other, j);
      a(other, j) = moved;
    }
  }
}

}  // namespace

void xdlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx) {
  if (incx == 0 || k1 > k2) return;
  const bool forward = incx > 0;
  const Vec<const idx> pivots{&ipiv(forward ? k1 : 1 + (1 - k2) * incx), incx};
  const idx count = k2 - k1 + 1, row = forward ? k1 : k2, direction = forward ? 1 : -1;
  idx j = 1;
  for (; j + 7 <= n; j += 8) interchange<8>(a.from(1, j), count, row, direction, pivots);
  for (; j <= n; ++j) interchange<1>(a.from(1, j), count, row, direction, pivots);
}

void dlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx) {
  // An interchange waits for the memory, and takes as long as some ten multiplications.
  const double work = 10 * double(n) * double(max(k2 - k1 + 1, 0));
  parallel(n > worth_parts && incx == 1 ? serv::get_max_threads() : 1, work, [&](Team team) {
    const Span own = deal(n, team, 8);
    xdlaswp(own.n, a.from(1, own.from + 1), k1, k2, ipiv, incx);
  });
}

}  // namespace lapack
