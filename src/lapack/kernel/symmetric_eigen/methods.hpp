// A driver is a storage and a method. The method scales the matrix into range, has it reduced to tridiagonal
// form, solves that, and brings the results back; the storage knows how to take each of these steps.
#pragma once

#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/base/lengths.hpp"
#include "lapack/kernel/auxiliary/selection_sort.hpp"
#include "lapack/kernel/mrrr/mrrr.hpp"
#include "lapack/kernel/mrrr/selection.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/symmetric_eigen/storages.hpp"
#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"

namespace lapack {

// What a selecting driver is asked, and where its answers go.
struct Selected {
  Selection wanted;
  double abstol;
  idx& m;
  DArray w;
  DMat z;

  Info by_inverse_iteration(auto a, Work work, Array<idx> iwork, Array<idx> ifail) const;
  Info by_representations(auto a, Work work, Array<idx> iwork, Array<idx> isuppz) const;
};

IntoRange bring_into_range(const auto& a, double least, double most) {
  const IntoRange range = IntoRange::if_finite(a.norm(), least, most);
  a.scale(range);
  return range;
}

// Back into the range of the matrix. A zero can have come out as -0.
inline void finish_values(const IntoRange& range, idx m, DArray w) {
  range.undo(m, w);
  for (idx i = 1; i <= m; ++i) w(i) += 0;
}

// with_vectors(e, what follows e in the work area, what is free of that) solves T.
Info all_pairs(auto& a, DArray w, DMat z, Work work, auto with_vectors) {
  if (a.n == 1) w(1) = a.only_pair(a.vectors ? z : DMat{});
  if (a.n <= 1) return 0;
  const IntoRange range = bring_into_range(a, 0x1p-485, 0x1p485);
  const DArray e = a.beside(work), behind = work.p;
  a.reduce(w, e, work);
  const Info info = a.vectors ? with_vectors(e, behind, work) : dsterf(a.n, w, e);
  finish_values(range, a.n, w);
  return info;
}

// The vectors come block by block.
inline void sort_pairs(idx n, idx m, DArray w, DMat z, idx failures, Array<idx> ifail) {
  selection_sort(m, w, [&](idx i, idx k) {
    blas::xdswap(n, z.down(1, i), z.down(1, k));
    for (idx f = 1; f <= failures; ++f) ifail(f) = ifail(f) == i ? k : ifail(f) == k ? i : ifail(f);
  });
  std::sort(ifail.p, ifail.p + failures);
}

// Whether the tolerance hardly tells some neighbours apart that T itself can tell: their vectors would be
// mixed.
inline bool too_rough(double abstol, double norm, idx m, CArray w, Array<const idx> iblock) {
  if (!(abstol > 8 * ulp * norm)) return false;
  for (idx j = 2; j <= m; ++j)
    if (iblock(j) == iblock(j - 1) && w(j) - w(j - 1) < 64 * abstol) return true;
  return false;
}

// The values are good to abstol. That may be too rough for the vectors of close values, or of a block whose
// entries are smaller still, as rounding errors leave them in a matrix of low rank; then all are found anew,
// as accurately as T allows.
Info bisect_and_iterate(const auto& a, Selected x, CArray d, CArray e, Work work, Array<idx> iwork,
                        Array<idx> ifail) {
  const idx n = a.n;
  const Array<idx> iblock = iwork, isplit = iwork.from(n + 1), rest = iwork.from(2 * n + 1);
  const auto& [range, vl, vu, il, iu] = x.wanted;
  Info failures = 0;
  for (;; x.abstol = 0) {
    idx nsplit;
    const Info failed = dstebz(range, a.vectors ? 'B' : 'E', n, vl, vu, il, iu, x.abstol, d, e, x.m, nsplit,
                               x.w, iblock, isplit, work.p, rest);
    if (!a.vectors) return failed;
    if (failed) {  // no vector is sought
      dlaset('A', n, x.m, 0, 0, x.z);
      for (idx j = 1; j <= x.m; ++j) ifail(j) = j;
      sort_pairs(n, x.m, x.w, x.z, 0, ifail);
      return failed;
    }
    if (too_rough(x.abstol, dlanst('M', n, d, e), x.m, x.w, iblock)) continue;
    failures = dstein(n, d, e, x.m, x.w, iblock, isplit, x.z, work.p, rest, ifail);
    if (!(x.abstol > 0) || (failures == 0 && orthogonalize(n, x.m, x.z, {}, work.p))) break;
  }
  a.apply_q(x.m, x.z, work);
  sort_pairs(n, x.m, x.w, x.z, failures, ifail);
  return failures;
}

// If `at_once`, a faster method is tried first on copies of d and e, the first of them in w: dsterf, or
// with_vectors(e, work).
Info selected_pairs(auto& a, Selected x, Work work, Array<idx> iwork, Array<idx> ifail, bool at_once,
                    auto with_vectors) {
  const idx n = a.n;
  x.m = 0;
  if (n == 1 && (x.m = x.wanted.takes(1, a.only_pair({})))) x.w(1) = a.only_pair({});
  if (n == 1 && a.vectors) {
    a.only_pair(x.z);
    ifail(1) = 0;
  }
  if (n <= 1) return 0;

  // Bisection squares the entries, and must still see those that are small beside the norm.
  const IntoRange range = bring_into_range(a, 0x1p-405, 0x1p255 * std::numbers::sqrt2);
  if (range) x.wanted.scale(range.scaled / range.norm), x.abstol *= range.scaled / range.norm;
  const DArray d = a.diagonal(work), e = a.beside(work);
  a.reduce(d, e, work);
  if (x.wanted.is_empty_interval()) return 0;

  Info info = 1;
  if (at_once && x.wanted.is_all(n)) {
    Work rest = work;
    const DArray copy = rest.take(n);
    blas::xdcopy(n, d, x.w), blas::xdcopy(n - 1, e, copy);
    info = a.vectors ? with_vectors(copy, rest) : dsterf(n, x.w, copy);
    x.m = n;
  }
  if (info != 0) info = bisect_and_iterate(a, x, d, e, work, iwork, ifail);
  finish_values(range, x.m, x.w);
  return info;
}

Info all_by_ql(auto a, DArray w, DMat z, Work work) {
  return all_pairs(a, w, z, work, [&](DArray e, DArray behind, Work free) {
    a.form_q(z, free);
    return dsteqr('V', a.n, w, e, z, behind);
  });
}

Info all_by_halves(auto a, DArray w, DMat z, Work work, Array<idx> iwork, idx liwork) {
  return all_pairs(a, w, z, work, [&](DArray e, DArray, Work free) {
    const idx n = a.n;
    const DMat vectors = a.keeps_q_in(z) ? DMat{free.take(n * n).p, n} : z;
    const Info info = dstedc('I', n, w, e, vectors, free.p, free.length, iwork, liwork);
    a.apply_q(n, vectors, free);
    if (vectors.p != z.p) dlacpy('A', n, n, vectors, z);
    return info;
  });
}

Info Selected::by_inverse_iteration(auto a, Work work, Array<idx> iwork, Array<idx> ifail) const {
  return selected_pairs(a, *this, work, iwork, ifail, abstol <= 0, [&](DArray e, Work rest) {
    a.form_q(z, rest);
    std::fill_n(ifail.p, a.n, 0);
    return dsteqr('V', a.n, w, e, z, rest.p);
  });
}

Info Selected::by_representations(auto a, Work work, Array<idx> iwork, Array<idx> isuppz) const {
  const idx n = a.n;
  const auto whole_columns = [&] {
    for (idx j = 1; j <= n; ++j) isuppz(2 * j - 1) = 1, isuppz(2 * j) = n;
  };
  if (n == 1 && a.vectors && wanted.range != 'V') whole_columns();
  return selected_pairs(a, *this, work, iwork, iwork.from(5 * n + 1), true, [&](DArray e, Work rest) {
    const DArray d = rest.take(n);
    blas::xdcopy(n, w, d);
    const Info failed = all_pairs_by_mrrr(n, d, e, w, z, isuppz, abstol <= 2 * n * ulp, rest.p, iwork);
    if (failed) whole_columns();
    else a.apply_q(n, z, rest);
    return failed;
  });
}

// The common tests of the drivers.
inline Test job(char jobz, int position) { return letter(jobz, "NV", position); }
inline Test holds_vectors(char jobz, DMat z, idx n, int position) {
  return holds(z, is(jobz, 'V') ? n : 1, position);
}

// The least lengths for divide and conquer: with vectors squares n^2 + lines n + 1.
inline Lengths least_for_halves(char jobz, idx n, double squares, double lines, double without_vectors) {
  if (n <= 1) return {1, 1};
  return is(jobz, 'V') ? Lengths{(squares * n + lines) * n + 1, 5. * n + 3} : Lengths{without_vectors, 1};
}

}  // namespace lapack
