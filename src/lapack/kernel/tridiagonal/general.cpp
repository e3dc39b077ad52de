// General tridiagonal systems.
#include <utility>

#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/tridiagonal/system.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

Info solve(idx parts, char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2,
           Array<const idx> ipiv, DMat b) {
  if (Info bad = first_wrong("DGTTRS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(b, n, 10)}))
    return bad;
  return solve_in_tuned_groups("DGTTRS", parts, n, nrhs, b, [&](idx columns, DMat part) {
    dgtts2(!is(trans, 'N'), n, columns, dl, d, du, du2, ipiv, part);
  });
}

idx first_zero(idx n, CArray d) {
  for (idx i = 1; i <= n; ++i)
    if (d(i) == 0) return i;
  return 0;
}

}  // namespace

Info dgttrf(idx n, DArray dl, DArray d, DArray du, DArray du2, Array<idx> ipiv) {
  if (Info bad = first_wrong("DGTTRF", {size(n, 1)})) return bad;
  if (n == 0) return 0;
  double pivot = d(1);
  for (idx i = 1; i < n; ++i) {
    const double below = dl(i), beside = du(i), next = d(i + 1);
    if (std::abs(pivot) >= std::abs(below)) {
      ipiv(i) = i;
      if (i < n - 1) du2(i) = 0;
      if (pivot == 0) {
        pivot = next;
      } else {
        dl(i) = below / pivot;
        pivot = next - dl(i) * beside;
      }
    } else {
      const double multiplier = pivot / below;
      ipiv(i) = i + 1;
      dl(i) = multiplier, d(i) = below, du(i) = next;
      if (i < n - 1) du2(i) = du(i + 1), du(i + 1) *= -multiplier;
      pivot = beside - multiplier * next;
    }
    d(i + 1) = pivot;
  }
  ipiv(n) = n;
  return first_zero(n, d);
}

Info dgttrs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv,
            DMat b) {
  return solve(serv::get_max_threads(), trans, n, nrhs, dl, d, du, du2, ipiv, b);
}

Info xdgttrs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv,
             DMat b) {
  return solve(1, trans, n, nrhs, dl, d, du, du2, ipiv, b);
}

Info dgtsv(idx n, idx nrhs, DArray dl, DArray d, DArray du, DMat b) {
  if (Info bad = first_wrong("DGTSV ", {size(n, 1), size(nrhs, 2), holds(b, n, 7)})) return bad;
  if (n > 2 && nrhs >= 4 && nrhs >= ilaenv(Crossover, "DGTSV ", ' ', n, nrhs)) {
    const Scratch<double> du2(n - 2);
    const Scratch<idx> ipiv(n);
    if (du2 && ipiv) {
      const Info zero = dgttrf(n, dl, d, du, du2.get(), ipiv.get());
      if (zero == 0) dgttrs('N', n, nrhs, dl, d, du, du2.get(), ipiv.get(), b);
      blas::xdcopy(n - 2, {du2.get()}, dl);
      return zero;
    }
  }
  return ps::dgtsv_small(n, nrhs, dl, d, du, b);
}

void dlagtm(Op op, idx n, idx nrhs, double alpha, CArray dl, CArray d, CArray du, CMat x, double beta,
            DMat b) {
  if (op == Trans) std::swap(dl, du);
  for (idx j = 1; j <= nrhs; ++j)
    for (idx i = 1; i <= n; ++i) {
      double sum = beta == 0 ? 0 : beta == -1 ? -b(i, j) : b(i, j);
      if (std::abs(alpha) == 1) {
        if (i > 1) sum += alpha * dl(i - 1) * x(i - 1, j);
        sum += alpha * d(i) * x(i, j);
        if (i < n) sum += alpha * du(i) * x(i + 1, j);
      }
      b(i, j) = sum;
    }
}

Info dgtcon(char norm, idx n, CArray dl, CArray d, CArray du, CArray du2, Array<const idx> ipiv, double anorm,
            double& rcond, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGTCON", {letter(norm, "1OI", 1), size(n, 2), {anorm < 0, 8}})) return bad;
  rcond = 0;
  if (first_zero(n, d)) return 0;
  rcond = reciprocal_condition(norm, n, anorm, work, iwork, [&](Op op, DArray x) {
    dgtts2(op == Trans, n, 1, dl, d, du, du2, ipiv, {x.p, n});
    return scale_if_finite(n, x);
  });
  return 0;
}

Info dgtrfs(char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray dlf, CArray df, CArray duf,
            CArray du2, Array<const idx> ipiv, CMat b, DMat x, DArray ferr, DArray berr, DArray work,
            Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DGTRFS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(b, n, 13), holds(x, n, 15)}))
    return bad;
  const auto invert = [&](Op op, DMat r) { dgtts2(op == Trans, n, 1, dlf, df, duf, du2, ipiv, r); };
  return bound_errors(TridiagonalSystem{as<Op>(trans), n, dl, d, du, invert}, nrhs, b, x, ferr, berr, work,
                      iwork);
}

Info dgtsvx(char fact, char trans, idx n, idx nrhs, CArray dl, CArray d, CArray du, DArray dlf, DArray df,
            DArray duf, DArray du2, Array<idx> ipiv, CMat b, DMat x, double& rcond, DArray ferr, DArray berr,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGTSVX", {letter(fact, "NF", 1), letter<Op>(trans, 2), size(n, 3),
                                        size(nrhs, 4), holds(b, n, 14), holds(x, n, 16)}))
    return bad;
  const char norm = is(trans, 'N') ? '1' : 'I';
  return Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        blas::xdcopy(n - 1, dl, dlf);
        blas::xdcopy(n, d, df);
        blas::xdcopy(n - 1, du, duf);
        return dgttrf(n, dlf, df, duf, du2, ipiv);
      },
      [&] { dgtcon(norm, n, dlf, df, duf, du2, ipiv, dlangt(norm, n, dl, d, du), rcond, work, iwork); },
      [&] {
        dgttrs(trans, n, nrhs, dlf, df, duf, du2, ipiv, x);
        dgtrfs(trans, n, nrhs, dl, d, du, dlf, df, duf, du2, ipiv, b, x, ferr, berr, work, iwork);
      });
}

}  // namespace lapack
