/*
 * Gives each eigenvalue or singular value in d its distance to the nearest other one, which tells
 * how well its vector is determined, after checking that d is sorted in either direction and that
 * singular values are not negative.
 */
#include <cmath>

#include "lapack/base/machine.hpp"
#include "lapack/kernel/mrrr/mrrr.hpp"

namespace lapack {

Info ddisna(char job, idx m, idx n, CArray d, DArray sep) {
  const bool singular = !is(job, 'E');
  const idx k = singular ? min(m, n) : m;
  if (Info bad = first_wrong("DDISNA", {letter(job, "ELR", 1), size(m, 2), size(k, 3)})) return bad;
  if (k == 0) return 0;
  bool rises = !singular || d(1) >= 0, falls = !singular || d(k) >= 0;
  for (idx i = 1; i < k; ++i) rises &= d(i) <= d(i + 1), falls &= d(i) >= d(i + 1);
  if (Info bad = first_wrong("DDISNA", {{!rises && !falls, 4}})) return bad;

  const auto gap = [&](idx i) { return std::fabs(d(i + 1) - d(i)); };
  sep(1) = k == 1 ? dlamch('O') : gap(1);
  for (idx i = 2; i <= k; ++i) sep(i) = i == k ? gap(i - 1) : min(gap(i - 1), gap(i));
  if (is(job, 'L') ? m > n : singular && m < n) {  // the longer side has zero singular values too
    // The smallest value is the one next to these zeros. With job L, m = 5, n = 3 and d = 9, 4, 1
    // the gaps are 5, 3, 3, and sep(3) drops to 1.
    if (rises) sep(1) = min(sep(1), d(1));
    if (falls) sep(k) = min(sep(k), d(k));
  }
  const double norm = max(std::fabs(d(1)), std::fabs(d(k)));
  const double least = norm == 0 ? eps : max(eps * norm, safe_minimum);
  for (idx i = 1; i <= k; ++i) sep(i) = max(least, sep(i));
  return 0;
}

}  // namespace lapack
