#include "lapack/kernel/lu/equilibration.hpp"

#include <cmath>

#include "lapack/base/machine.hpp"

namespace lapack {
namespace {

constexpr double smallest = dlamch('S'), largest = 1 / smallest;

// Turns the largest entries of rows or columns into scale factors, unless one is 0: then returns which.
idx invert(idx n, DArray entries, double& most, double& condition) {
  double least = largest;
  most = 0;
  for (idx i = 1; i <= n; ++i) {
    least = min(least, entries(i));
    most = max(most, entries(i));
  }
  for (idx i = 1; least == 0; ++i)
    if (entries(i) == 0) return i;
  for (idx i = 1; i <= n; ++i) entries(i) = 1 / min(max(entries(i), smallest), largest);
  condition = max(least, smallest) / min(most, largest);
  return 0;
}

void round_to_powers(idx n, DArray x) {
  for (idx i = 1; i <= n; ++i)
    if (x(i) > 0) x(i) = std::exp2(std::trunc(std::log(x(i)) / std::log(2.0)));
}

Info equilibrate(std::string_view name, bool powers, idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd,
                 double& colcnd, double& amax) {
  if (Info bad = first_wrong(name, {size(m, 1), size(n, 2), holds(a, m, 4)})) return bad;
  if (m == 0 || n == 0) {
    rowcnd = colcnd = 1;
    amax = 0;
    return 0;
  }

  for (idx i = 1; i <= m; ++i) r(i) = 0;
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) r(i) = max(r(i), std::abs(a(i, j)));
  if (powers) round_to_powers(m, r);
  if (const idx zero = invert(m, r, amax, rowcnd)) return zero;

  for (idx j = 1; j <= n; ++j) {
    c(j) = 0;
    for (idx i = 1; i <= m; ++i) c(j) = max(c(j), std::abs(a(i, j)) * r(i));
  }
  if (powers) round_to_powers(n, c);
  double most;
  if (const idx zero = invert(n, c, most, colcnd)) return m + zero;
  return 0;
}

}  // namespace

Info dgeequ(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax) {
  return equilibrate("DGEEQU", false, m, n, a, r, c, rowcnd, colcnd, amax);
}

Info dgeequb(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax) {
  return equilibrate("DGEEQUB", true, m, n, a, r, c, rowcnd, colcnd, amax);
}

void dlaqge(idx m, idx n, DMat a, CArray r, CArray c, double rowcnd, double colcnd, double amax,
            char& equed) {
  constexpr double worth = 0.1, small = dlamch('S') / dlamch('P'), large = 1 / small;
  equed = 'N';
  if (m <= 0 || n <= 0) return;
  const bool rows = !(rowcnd >= worth && amax >= small && amax <= large), columns = !(colcnd >= worth);
  if (!rows && !columns) return;
  equed = rows && columns ? 'B' : rows ? 'R' : 'C';
  for (idx j = 1; j <= n; ++j)  // the rows first: the product of both factors may overflow
    for (idx i = 1; i <= m; ++i) a(i, j) = (rows ? r(i) : 1) * a(i, j) * (columns ? c(j) : 1);
}

}  // namespace lapack
