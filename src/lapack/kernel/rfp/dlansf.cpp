// The norms of a symmetric matrix in rectangular full packed storage. The order of the sums is part of the
// result: it is that of the memory, with the exceptions named below.
#include <algorithm>
#include <array>
#include <cmath>

#include "lapack/base/fold.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/rfp/layout.hpp"
#include "lapack/kernel/rfp/rfp.hpp"

namespace lapack {
namespace {

using Layout = rfp::Layout<const double>;

// Consecutive entries of the array that lie along a line of the symmetric matrix.
struct Run {
  idx line, across, n;  // across: where on the line it begins
};

// A column of the array is two of them. The first ends on the diagonal and the second begins there, as far as
// the rectangle has room.
std::array<Run, 2> runs_of_column(const Layout& l, idx j) {
  const idx rows = l.turned ? l.columns : l.rows, spare = l.rows - l.n1 - l.n2;
  const idx end = l.lower ? (l.turned ? j - spare : j - 1 + spare) : (l.turned ? j - 1 - l.n1 : j + l.n1);
  const idx n = std::clamp<idx>(end, 0, rows), before = l.lower && !l.turned ? l.n1 : 0;
  const idx line = l.lower && l.turned ? l.n1 + j : j;
  return {{{before + end, before + 1, n}, {line, line + max(0, -end), rows - n}}};
}

// A run is summed by itself and then added to its line. Unless the rectangle is turned, a diagonal entry that
// begins a run goes to the line at once, and a lower triangle is taken from its last column on.
double largest_sum(const Layout& l, CArray a, DArray sums) {
  const idx n = l.n1 + l.n2, rows = l.turned ? l.columns : l.rows, columns = l.turned ? l.rows : l.columns;
  for (idx i = 1; i <= n; ++i) sums(i) = 0;
  for (idx step = 1; step <= columns; ++step) {
    const idx j = l.lower && !l.turned ? columns + 1 - step : step;
    const double* x = a.p + (j - 1) * rows;
    for (const Run& run : runs_of_column(l, j)) {
      if (run.n == 0) continue;
      const bool opens = run.across == run.line, closes = !opens && run.across + run.n - 1 == run.line;
      double sum = 0;
      if (opens) (l.turned ? sum : sums(run.line)) += std::abs(x[0]);
      for (idx i = opens; i < run.n - closes; ++i) {
        const double magnitude = std::abs(x[i]);
        sums(run.across + i) += magnitude;
        sum += magnitude;
      }
      if (closes) sum += std::abs(x[run.n - 1]);
      sums(run.line) += sum;
      x += run.n;
    }
  }
  Largest largest;
  for (idx i = 1; i <= n; ++i) largest.take(sums(i));
  return largest.value;
}

// Block by block; where the one between continues the columns of a triangle, the two go together.
double frobenius(const Layout& l) {
  const Triangle first = full(l.first.uplo, NonUnit, l.n1, l.first.held),
                 last = full(l.last.uplo, NonUnit, l.n2, l.last.held);
  const idx rows = l.between.op == NoTrans ? l.n2 : l.n1;
  double scale = 0, sum = 1;
  const auto take = [&](Column column) { dlassq(column.n, {column.p}, scale, sum); };
  const auto take_between = [&](idx j) { take({&l.between.held(1, j), 1, rows}); };
  for (idx j = 1; j <= l.n1; ++j) {
    take(first.beside(j));
    if (!l.turned && l.lower) take_between(j);
  }
  for (idx j = 1; l.turned && j <= l.n1 + l.n2 - rows; ++j) take_between(j);
  for (idx j = 1; j <= l.n2; ++j) {
    if (!l.turned && !l.lower) take_between(j);
    take(last.beside(j));
  }
  sum += sum;
  for (const Triangle& t : {first, last}) dlassq(t.n, {t.p, t.step}, scale, sum);
  return scale * std::sqrt(sum);
}

}  // namespace

double dlansf(char norm, char transr, char uplo, idx n, CArray a, DArray work) {
  if (n <= 1) return n == 1 ? std::abs(a(1)) : 0;
  if (is_any(norm, "IO1")) return largest_sum(Layout(transr, uplo, n, a), a, work);
  if (is_any(norm, "FE")) return frobenius(Layout(transr, uplo, n, a));
  Largest largest;
  for (idx i = 1; is(norm, 'M') && i <= n * (n + 1) / 2; ++i) largest.take(std::abs(a(i)));
  return largest.value;
}

}  // namespace lapack
