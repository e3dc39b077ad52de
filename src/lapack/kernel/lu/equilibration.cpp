/*
 * Computes scale factors for the rows and columns of general and band matrices, and applies them
 * where that pays. The public routines wrap their storage in a common banded form, so equilibrate
 * and scale serve both kinds. Row factors come first, because the column maxima are taken with
 * them. The ratios and amax found there are what dlaqge and dlaqgb later judge by.
 */
#include "lapack/kernel/lu/equilibration.hpp"

#include <cmath>

#include "lapack/kernel/condition/expert.hpp"
#include "lapack_ps/scaling.hpp"

namespace lapack {
namespace {

constexpr double smallest = safe_minimum, largest = 1 / smallest;

// Turns the largest entries of rows or columns into scale factors, unless one is 0: then returns which.
idx invert(idx n, DArray entries, double& most, double& condition) {
  double least = largest;
  most = 0;
  for (idx i = 1; i <= n; ++i) {
    least = min(least, entries(i));
    most = max(most, entries(i));
  }
  // Needs no upper bound: least is 0 only if some entry is 0, so the search ends there.
  for (idx i = 1; least == 0; ++i)
    if (entries(i) == 0) return i;
  // Clamping keeps the reciprocals finite. Entries 4 and 0.5 become 0.25 and 2, with condition 0.5
  // / 4 = 0.125.
  for (idx i = 1; i <= n; ++i) entries(i) = 1 / min(max(entries(i), smallest), largest);
  condition = max(least, smallest) / min(most, largest);
  return 0;
}

// The exponent is cut towards zero, so values move towards 1: 10 becomes 8, and 0.3 becomes 0.5.
// Zeros stay, for invert to find.
void round_to_powers(idx n, DArray x) {
  for (idx i = 1; i <= n; ++i)
    if (x(i) > 0) x(i) = std::exp2(std::trunc(std::log(x(i)) / std::log(2.0)));
}

Info equilibrate(bool powers, Banded<const double> a, DArray r, DArray c, double& rowcnd, double& colcnd,
                 double& amax) {
  const idx m = a.m, n = a.n;
  if (m == 0 || n == 0) {
    rowcnd = colcnd = 1;
    amax = 0;
    return 0;
  }

  ps::row_maxima(a, r);
  if (powers) round_to_powers(m, r);
  // On a zero row this returns with r still holding maxima instead of factors, and with rowcnd, c
  // and colcnd not set. With powers, amax is the rounded maximum.
  if (const idx zero = invert(m, r, amax, rowcnd)) return zero;

  ps::column_maxima(a, r, c);
  if (powers) round_to_powers(n, c);
  double most;
  // Column numbers follow the m rows: with m = 3, a zero second column gives 5.
  if (const idx zero = invert(n, c, most, colcnd)) return m + zero;
  return 0;
}

// Returns the letter for equed. The factors must come from a computation that returned 0, since
// after a zero row or column they are incomplete.
char scale(Banded<double> a, CArray r, CArray c, double rowcnd, double colcnd, double amax) {
  if (a.m <= 0 || a.n <= 0) return 'N';
  const bool rows = worth_scaling(rowcnd, amax), columns = worth_scaling(colcnd);
  if (!rows && !columns) return 'N';
  // A null pointer stands for the side that is not scaled.
  ps::scale_rows_and_columns(a, rows ? r.p : nullptr, columns ? c.p : nullptr);
  return rows && columns ? 'B' : rows ? 'R' : 'C';
}

Info wrong(std::string_view name, idx m, idx n, CMat a) {
  return first_wrong(name, {size(m, 1), size(n, 2), holds(a, m, 4)});
}
Info wrong(std::string_view name, idx m, idx n, idx kl, idx ku, CMat ab) {
  return first_wrong(name, {size(m, 1), size(n, 2), size(kl, 3), size(ku, 4), holds_band(ab, {kl, ku}, 6)});
}

}  // namespace

Info dgeequ(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax) {
  if (Info bad = wrong("DGEEQU", m, n, a)) return bad;
  return equilibrate(false, general(m, n, a), r, c, rowcnd, colcnd, amax);
}

Info dgeequb(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax) {
  if (Info bad = wrong("DGEEQUB", m, n, a)) return bad;
  return equilibrate(true, general(m, n, a), r, c, rowcnd, colcnd, amax);
}

Info dgbequ(idx m, idx n, idx kl, idx ku, CMat ab, DArray r, DArray c, double& rowcnd, double& colcnd,
            double& amax) {
  if (Info bad = wrong("DGBEQU", m, n, kl, ku, ab)) return bad;
  return equilibrate(false, general_band(m, n, kl, ku, ab), r, c, rowcnd, colcnd, amax);
}

Info dgbequb(idx m, idx n, idx kl, idx ku, CMat ab, DArray r, DArray c, double& rowcnd, double& colcnd,
             double& amax) {
  if (Info bad = wrong("DGBEQUB", m, n, kl, ku, ab)) return bad;
  return equilibrate(true, general_band(m, n, kl, ku, ab), r, c, rowcnd, colcnd, amax);
}

void dlaqge(idx m, idx n, DMat a, CArray r, CArray c, double rowcnd, double colcnd, double amax,
            char& equed) {
  equed = scale(general(m, n, a), r, c, rowcnd, colcnd, amax);
}

void dlaqgb(idx m, idx n, idx kl, idx ku, DMat ab, CArray r, CArray c, double rowcnd, double colcnd,
            double amax, char& equed) {
  equed = scale(general_band(m, n, kl, ku, ab), r, c, rowcnd, colcnd, amax);
}

}  // namespace lapack
