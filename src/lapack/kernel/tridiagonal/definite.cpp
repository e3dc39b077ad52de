// Positive definite tridiagonal systems.
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/tridiagonal/system.hpp"

namespace lapack {
namespace {

Info wrong(std::string_view name, idx n, idx nrhs, CMat b) {
  return first_wrong(name, {size(n, 1), size(nrhs, 2), holds(b, n, 6)});
}

Info solve(idx parts, idx n, idx nrhs, CArray d, CArray e, DMat b) {
  if (Info bad = wrong("DPTTRS", n, nrhs, b)) return bad;
  return solve_in_tuned_groups("DPTTRS", parts, n, nrhs, b,
                               [&](idx columns, DMat part) { dptts2(n, columns, d, e, part); });
}

// With -|e| for e the matrix has the inverse |inv(A)|, and one solution gives all its row sums.
double norm_of_inverse(idx n, CArray d, CArray e, DArray sums) {
  sums(1) = 1;
  for (idx i = 2; i <= n; ++i) sums(i) = 1 + sums(i - 1) * std::abs(e(i - 1));
  sums(n) /= d(n);
  for (idx i = n - 1; i >= 1; --i) sums(i) = sums(i) / d(i) + sums(i + 1) * std::abs(e(i));
  return scale_if_finite(n, sums) == 0 ? std::numeric_limits<double>::infinity() : largest_magnitude(n, sums);
}

}  // namespace

Info dpttrf(idx n, DArray d, DArray e) {
  if (Info bad = first_wrong("DPTTRF", {size(n, 1)})) return bad;
  if (n == 0) return 0;
  double pivot = d(1);
  for (idx i = 1; i < n; ++i) {
    if (!(pivot > 0)) return i;
    const double beside = e(i), multiplier = beside / pivot;
    e(i) = multiplier;
    d(i + 1) = pivot = d(i + 1) - multiplier * beside;
  }
  return pivot > 0 ? 0 : n;
}

Info dpttrs(idx n, idx nrhs, CArray d, CArray e, DMat b) {
  return solve(serv::get_max_threads(), n, nrhs, d, e, b);
}
Info xdpttrs(idx n, idx nrhs, CArray d, CArray e, DMat b) { return solve(1, n, nrhs, d, e, b); }

Info dptsv(idx n, idx nrhs, DArray d, DArray e, DMat b) {
  if (Info bad = wrong("DPTSV ", n, nrhs, b)) return bad;
  if (Info failed = dpttrf(n, d, e)) return failed;
  return dpttrs(n, nrhs, d, e, b);
}

Info dptcon(idx n, CArray d, CArray e, double anorm, double& rcond, DArray work) {
  if (Info bad = first_wrong("DPTCON", {size(n, 1), {anorm < 0, 4}})) return bad;
  rcond = n == 0;
  if (n == 0 || anorm == 0) return 0;
  for (idx i = 1; i <= n; ++i)
    if (d(i) <= 0) return 0;
  if (const double inverse = norm_of_inverse(n, d, e, work); inverse != 0) rcond = 1 / inverse / anorm;
  return 0;
}

Info dptrfs(idx n, idx nrhs, CArray d, CArray e, CArray df, CArray ef, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work) {
  if (Info bad = first_wrong("DPTRFS", {size(n, 1), size(nrhs, 2), holds(b, n, 8), holds(x, n, 10)}))
    return bad;
  const TridiagonalSystem system{NoTrans, n, e, d, e, [&](Op, DMat r) { dptts2(n, 1, df, ef, r); }};
  refine(system, nrhs, b, x, ferr, berr, work, [&](CArray w, DArray r) {
    Largest largest;
    for (idx i = 1; i <= n; ++i) largest.take(w(i));
    return largest.value * norm_of_inverse(n, df, ef, r);
  });
  return 0;
}

Info dptsvx(char fact, idx n, idx nrhs, CArray d, CArray e, DArray df, DArray ef, CMat b, DMat x,
            double& rcond, DArray ferr, DArray berr, DArray work) {
  if (Info bad = first_wrong(
          "DPTSVX", {letter(fact, "NF", 1), size(n, 2), size(nrhs, 3), holds(b, n, 9), holds(x, n, 11)}))
    return bad;
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        blas::xdcopy(n, d, df);
        blas::xdcopy(n - 1, e, ef);
        return dpttrf(n, df, ef);
      },
      [&] { dptcon(n, df, ef, dlanst('1', n, d, e), rcond, work); },
      [&] {
        dpttrs(n, nrhs, df, ef, x);
        dptrfs(n, nrhs, d, e, df, ef, b, x, ferr, berr, work);
      });
}

}  // namespace lapack
