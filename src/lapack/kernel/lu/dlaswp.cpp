#include "base/team.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/lu/panel.hpp"

namespace lapack {
namespace {

constexpr idx worth_threads = 128;  // more columns than these

// Each interchange is done in several columns, so that their cache misses overlap.
template <int columns>
void interchange(DMat a, idx i, idx pivot) {
  for (int j = 1; j <= columns; ++j) {
    const double moved = a(i, j);
    a(i, j) = a(pivot, j);
    a(pivot, j) = moved;
  }
}

// each(width, columns from the next one on) for groups of eight columns and then single ones.
template <class F>
void column_groups(idx n, DMat a, F f) {
  idx j = 1;
  for (; j + 7 <= n; j += 8) f([](auto... x) { interchange<8>(x...); }, a.from(1, j));
  for (; j <= n; ++j) f([](auto... x) { interchange<1>(x...); }, a.from(1, j));
}

}  // namespace

void interchange_rows(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv) {
  column_groups(n, a, [&](auto swap, DMat columns) {
    for (idx i = k1; i <= k2; ++i) swap(columns, i, ipiv(i));
  });
}

void dlaswp(idx n, DMat a, idx k1, idx k2, Array<const idx> ipiv, idx incx) {
  if (incx == 1) {
    parallel(n > worth_threads ? serv::get_max_threads() : 1, [&](Team team) {
      const Span own = share(n, team, 8);
      interchange_rows(own.n, a.from(1, own.from + 1), k1, k2, ipiv);
    });
  } else if (incx > 1) {
    column_groups(n, a, [&](auto swap, DMat columns) {
      for (idx i = k1; i <= k2; ++i) swap(columns, i, ipiv(k1 + (i - k1) * incx));
    });
  } else if (incx < 0) {
    column_groups(n, a, [&](auto swap, DMat columns) {
      for (idx i = k2; i >= k1; --i) swap(columns, i, ipiv(1 + (1 - i) * incx));
    });
  }
}

}  // namespace lapack
