#include <cmath>

#include "lapack/kernel/norms/norms.hpp"

namespace lapack {
namespace {

// The largest |d(i)| + |before(i - 1)| + |after(i)|.
double line_sum(idx n, CArray d, CArray before, CArray after) {
  Largest largest;
  for (idx i = 1; i <= n; ++i) {
    double sum = std::abs(d(i));
    if (i < n) sum += std::abs(after(i));
    if (i > 1) sum += std::abs(before(i - 1));
    largest.take(sum);
  }
  return largest.value;
}

}  // namespace

double dlangt(char norm, idx n, CArray dl, CArray d, CArray du) {
  if (n <= 0) return 0;
  if (is_any(norm, "O1")) return line_sum(n, d, du, dl);
  if (is(norm, 'I')) return line_sum(n, d, dl, du);
  if (is(norm, 'M')) {
    Largest largest;
    for (idx i = 1; i <= n; ++i) largest.take(std::abs(d(i)));
    for (idx i = 1; i < n; ++i) {
      largest.take(std::abs(dl(i)));
      largest.take(std::abs(du(i)));
    }
    return largest.value;
  }
  if (!is_any(norm, "FE")) return 0;
  double scale = 0, sum = 1;
  dlassq(n, d, scale, sum);
  dlassq(n - 1, dl, scale, sum);
  dlassq(n - 1, du, scale, sum);
  return scale * std::sqrt(sum);
}

double dlanst(char norm, idx n, CArray d, CArray e) {
  if (!is_any(norm, "FE")) return dlangt(norm, n, e, d, e);
  if (n <= 0) return 0;
  double scale = 0, sum = 1;
  dlassq(n - 1, e, scale, sum);
  sum *= 2;
  dlassq(n, d, scale, sum);
  return scale * std::sqrt(sum);
}

}  // namespace lapack
