// Scale factors s that make the row sums of diag(s) |A| diag(s) alike. A pass moves one factor after the
// other to where the variance of the sums is least, which is the root of a quadratic equation.
#include <cmath>

#include "lapack/base/fold.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/indefinite/indefinite.hpp"

namespace lapack {
namespace {

constexpr double smallest = safe_minimum, largest = 1 / smallest;
constexpr int most_passes = 100;

// f(i, j, |A(i, j)|) for the stored entries.
template <class F>
void each_entry(const Triangle& a, F f) {
  for (idx j = 1; j <= a.n; ++j) {
    const Column column = a.column(j);
    for (idx i = 0; i < column.n; ++i) f(column.row + i, j, std::abs(column.p[i]));
  }
}

struct Balance {
  const Triangle& a;
  DArray s, product;  // |A| s
  double n = double(a.n);
  double mean = 0;  // of the sums s(i) product(i)

  // Forms the product and the mean anew.
  bool is_reached() {
    for (idx i = 1; i <= a.n; ++i) product(i) = 0;
    each_entry(a, [&](idx i, idx j, double x) {
      product(i) += x * s(j);
      if (i != j) product(j) += x * s(i);
    });
    mean = 0;
    for (idx i = 1; i <= a.n; ++i) mean += s(i) * product(i);
    mean /= n;
    double scale = 0, sum = 0;
    for (idx i = 1; i <= a.n; ++i) {
      const double deviation = s(i) * product(i) - mean;
      dlassq(1, {&deviation}, scale, sum);
    }
    return scale * std::sqrt(sum / n) < 1 / std::sqrt(2 * n) * mean;
  }

  // False, with nothing changed, where cancellation has left the equation without a positive root.
  bool improve(idx i) {
    const double diagonal = std::abs(a.diagonal(i)), old = s(i);
    const double c2 = (n - 1) * diagonal, c1 = (n - 2) * (product(i) - diagonal * old);
    const double c0 = -(diagonal * old) * old + 2 * product(i) * old - n * mean;
    const double discriminant = c1 * c1 - 4 * c0 * c2;
    if (!(discriminant > 0)) return false;
    const double root = -2 * c0 / (c1 + std::sqrt(discriminant)), change = root - old;
    if (!(root > 0 && std::isfinite(root))) return false;
    double sum = 0;
    for (idx j = 1; j <= a.n; ++j) {
      const double x = std::abs((a.uplo == Upper) == (j <= i) ? a(j, i) : a(i, j));
      sum += s(j) * x;
      product(j) += change * x;
    }
    mean += (sum + product(i)) * change / n;
    s(i) = root;
    return true;
  }

  bool iterate() {
    bool sound = true;
    for (int pass = 0; pass < most_passes; ++pass) {
      if (is_reached()) return true;
      for (idx i = 1; i <= a.n; ++i) sound &= improve(i);
    }
    return sound;
  }
};

// The largest entries of the rows := the first factors, their reciprocals. A power of two c that all have in
// common changes no result. With entries of size a the sums are near c^2 / a and the discriminants near c^2,
// so c is the fourth root of a, which keeps both far from overflow.
void begin_with_reciprocals(idx n, DArray s, double amax) {
  double least = largest;
  for (idx i = 1; i <= n; ++i) {
    s(i) = max(s(i), smallest);
    least = min(least, s(i));
  }
  const double common = std::ldexp(1.0, (std::ilogb(least) + std::ilogb(min(amax, largest))) / 8);
  for (idx i = 1; i <= n; ++i) s(i) = common / s(i);
}

}  // namespace

Info dsyequb(char uplo, idx n, CMat a, DArray s, double& scond, double& amax, DArray work) {
  if (Info bad = first_wrong("DSYEQUB", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  amax = 0;
  if (n == 0) {
    scond = 1;
    return 0;
  }
  const Triangle triangle = full(as<Uplo>(uplo), NonUnit, n, a);
  for (idx i = 1; i <= n; ++i) s(i) = 0;
  each_entry(triangle,
             [&](idx i, idx j, double x) { s(i) = max(s(i), x), s(j) = max(s(j), x), amax = max(amax, x); });
  for (idx i = 1; i <= n; ++i)
    if (s(i) == 0) return i;
  begin_with_reciprocals(n, s, amax);

  Balance balance{triangle, s, work};
  if (!balance.iterate()) return -1;
  const double to_one = 1 / std::sqrt(balance.mean);
  double least = largest, most = 0;
  for (idx i = 1; i <= n; ++i) {
    s(i) = std::exp2(std::trunc(1 / std::log(2.0) * std::log(s(i) * to_one)));
    least = min(least, s(i));
    most = max(most, s(i));
  }
  scond = max(least, smallest) / min(most, largest);
  return 0;
}

}  // namespace lapack
