#include "base/team.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {
namespace {

constexpr idx worth_threads = 128;  // more columns than these

void interchange(DVec column, idx i, idx pivot) {
  const double moved = column(i);
  column(i) = column(pivot);
  column(pivot) = moved;
}

}  // namespace

void dlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx) {
  if (n <= 0 || incx == 0) return;
  const idx threads = n > worth_threads && incx == 1 ? serv::get_max_threads() : 1;
  parallel(threads, [&](Team team) {
    const Span own = share(n, team);
    for (idx j = own.from + 1; j <= own.from + own.n; ++j) {
      const DVec column = a.down(1, j);
      if (incx > 0)
        for (idx i = k1; i <= k2; ++i) interchange(column, i, ipiv(k1 + (i - k1) * incx));
      else
        for (idx i = k2; i >= k1; --i) interchange(column, i, ipiv(1 + (1 - i) * incx));
    }
  });
}

}  // namespace lapack
