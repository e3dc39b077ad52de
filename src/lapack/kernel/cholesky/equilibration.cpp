/*
 * Finds diagonal factors that bring a positive definite matrix to ones, or near them, on its
 * diagonal, and applies them where that pays. The storage formats differ just in how they are
 * wrapped as a triangle; one routine computes the factors and another scales. Scaling comes
 * second, since it needs the s, scond and amax found first.
 */
#include <cmath>

#include "lapack/base/triangle.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/condition/expert.hpp"

namespace lapack {
namespace {

double reciprocal_root(double x) { return 1 / std::sqrt(x); }
double power_near_it(double x) { return std::exp2(std::trunc(-0.5 / std::log(2.0) * std::log(x))); }

Info find_factors(const Triangle& a, double (*factor)(double), DArray s, double& scond, double& amax) {
  if (a.n == 0) {
    scond = 1, amax = 0;
    return 0;
  }
  double least = amax = a.diagonal(1);
  for (idx i = 1; i <= a.n; ++i) {
    s(i) = a.diagonal(i);
    least = min(least, s(i));
    amax = max(amax, s(i));
  }
  // s still holds the bare diagonal here. The test comes before any root is taken, and on failure
  // scond is not set.
  for (idx i = 1; i <= a.n; ++i)
    if (s(i) <= 0) return i;
  for (idx i = 1; i <= a.n; ++i) s(i) = factor(s(i));
  // Two roots keep the quotient in range: 1e-200 / 1e200 would underflow, 1e-100 / 1e100 does not.
  scond = std::sqrt(least) / std::sqrt(amax);
  return 0;
}

char scale(const Triangle& triangle, CArray s, double scond, double amax) {
  if (triangle.n <= 0 || !worth_scaling(scond, amax)) return 'N';
  const WritableTriangle a(triangle);
  for (idx j = 1; j <= a.n; ++j) {
    const Column column = a.column(j);
    // One factor after the other: their product may overflow.
    for (idx i = column.row; i < column.row + column.n; ++i) a(i, j) = s(i) * a(i, j) * s(j);
  }
  return 'Y';
}

}  // namespace

// The factors depend on the diagonal alone, so Upper serves as well as Lower.
Info dpoequ(idx n, CMat a, DArray s, double& scond, double& amax) {
  if (Info bad = first_wrong("DPOEQU", {size(n, 1), holds(a, n, 3)})) return bad;
  return find_factors(full(Upper, NonUnit, n, a), reciprocal_root, s, scond, amax);
}

Info dpoequb(idx n, CMat a, DArray s, double& scond, double& amax) {
  if (Info bad = first_wrong("DPOEQUB", {size(n, 1), holds(a, n, 3)})) return bad;
  return find_factors(full(Upper, NonUnit, n, a), power_near_it, s, scond, amax);
}

Info dppequ(char uplo, idx n, CArray ap, DArray s, double& scond, double& amax) {
  if (Info bad = first_wrong("DPPEQU", {letter<Uplo>(uplo, 1), size(n, 2)})) return bad;
  return find_factors(packed(as<Uplo>(uplo), NonUnit, n, ap), reciprocal_root, s, scond, amax);
}

Info dpbequ(char uplo, idx n, idx kd, CMat ab, DArray s, double& scond, double& amax) {
  if (Info bad =
          first_wrong("DPBEQU", {letter<Uplo>(uplo, 1), size(n, 2), size(kd, 3), holds_band(ab, {kd}, 5)}))
    return bad;
  return find_factors(band(as<Uplo>(uplo), NonUnit, n, kd, ab), reciprocal_root, s, scond, amax);
}

void dlaqsy(Uplo uplo, idx n, DMat a, CArray s, double scond, double amax, char& equed) {
  equed = scale(full(uplo, NonUnit, n, a), s, scond, amax);
}

void dlaqsp(Uplo uplo, idx n, DArray ap, CArray s, double scond, double amax, char& equed) {
  equed = scale(packed(uplo, NonUnit, n, ap), s, scond, amax);
}

void dlaqsb(Uplo uplo, idx n, idx kd, DMat ab, CArray s, double scond, double amax, char& equed) {
  equed = scale(band(uplo, NonUnit, n, kd, ab), s, scond, amax);
}

}  // namespace lapack
