// The norms of a symmetric matrix in rectangular full packed storage. The order of the sums is part of the
// result: it is that of the memory, with the exceptions named below.
#include <cmath>

#include "lapack/base/fold.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/rfp/layout.hpp"
#include "lapack/kernel/rfp/rfp.hpp"

namespace lapack {
namespace {

using Layout = rfp::Layout<const double>;

// A column of the array holds one or two runs, each along a line of the symmetric matrix.
struct Place {
  idx line, across;
};

// Of entry (i, j) of the array.
Place place(const Layout& l, idx i, idx j) {
  if (l.turned) std::swap(i, j);
  const idx spare = l.rows - l.n1 - l.n2;
  Place p;
  if (l.lower) p = i >= j + spare ? Place{j, i - spare} : Place{l.n1 + j - 1 + spare, l.n1 + i};
  else p = i <= l.n1 + j ? Place{l.n1 + j, i} : Place{j, i - l.n1 - 1};
  return l.turned ? Place{p.across, p.line} : p;
}

// A run is summed by itself and then added to its line. Unless the rectangle is turned, a diagonal entry that
// begins a run goes to the line at once, and a lower triangle is taken from its last column on.
double largest_sum(const Layout& l, CArray a, DArray sums) {
  const idx n = l.n1 + l.n2, rows = l.turned ? l.columns : l.rows, columns = l.turned ? l.rows : l.columns;
  for (idx i = 1; i <= n; ++i) sums(i) = 0;
  for (idx step = 1; step <= columns; ++step) {
    const idx j = l.lower && !l.turned ? columns + 1 - step : step;
    for (idx i = 1; i <= rows;) {
      const auto [line, begin] = place(l, i, j);
      double sum = 0;
      for (idx across = begin; i <= rows && place(l, i, j).line == line; ++i, ++across) {
        const double x = std::abs(a(i + (j - 1) * rows));
        if (across != line) sums(across) += x;
        (across == line && across == begin && !l.turned ? sums(line) : sum) += x;
      }
      sums(line) += sum;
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
