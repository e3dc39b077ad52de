#include "lapack/kernel/auxiliary/order.hpp"

#include <functional>
#include <utility>

#include "blas/blas.hpp"

namespace lapack {
namespace {

double median(double first, double last, double middle) {
  const double low = first < last ? first : last, high = first < last ? last : first;
  return middle < low ? low : middle < high ? middle : high;
}

// Quicksort. A scan stops at whatever is not strictly on its side, a NaN too, so none leaves its range. Only
// the shorter part is sorted by recursion, which keeps that shallow.
template <class Before>
void sort(DArray d, idx first, idx last, Before before) {
  while (last - first > 20) {
    const double pivot = median(d(first), d(last), d(first + (last - first) / 2));
    idx i = first - 1, j = last + 1;
    for (;;) {
      while (before(pivot, d(--j))) {
      }
      while (before(d(++i), pivot)) {
      }
      if (i >= j) break;
      std::swap(d(i), d(j));
    }
    if (j - first < last - j) sort(d, std::exchange(first, j + 1), j, before);
    else sort(d, j + 1, std::exchange(last, j), before);
  }
  for (idx i = first + 1; i <= last; ++i)
    for (idx j = i; j > first && before(d(j), d(j - 1)); --j) std::swap(d(j), d(j - 1));
}

}  // namespace

Info dlasrt(char id, idx n, DArray d) {
  if (const Info wrong = first_wrong("DLASRT", {letter(id, "DI", 1), size(n, 2)})) return wrong;
  if (is(id, 'I')) sort(d, 1, n, std::less<>{});
  else sort(d, 1, n, std::greater<>{});
  return 0;
}

void dlamrg(idx n1, idx n2, CArray a, idx step1, idx step2, Array<idx> index) {
  n1 = max(n1, 0), n2 = max(n2, 0);
  idx first = step1 > 0 ? 1 : n1, second = step2 > 0 ? n1 + 1 : n1 + n2;
  for (idx i = 1; n1 > 0 || n2 > 0; ++i)
    if (n2 <= 0 || (n1 > 0 && a(first) <= a(second))) index(i) = first, first += step1, --n1;
    else index(i) = second, second += step2, --n2;
}

// Follows the cycles of k. A negative entry marks a column that has not moved yet.
void dlapmt(bool forward, idx m, idx n, DMat x, Array<idx> k) {
  if (n <= 1) return;
  for (idx j = 1; j <= n; ++j) k(j) = -k(j);
  for (idx start = 1; start <= n; ++start) {
    if (k(start) > 0) continue;
    k(start) = -k(start);
    for (idx j = start, next = k(j); k(next) < 0; j = next, next = k(j)) {
      blas::xdswap(m, x.down(1, forward ? j : start), x.down(1, next));
      k(next) = -k(next);
    }
  }
}

}  // namespace lapack
