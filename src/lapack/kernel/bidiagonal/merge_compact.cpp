#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/kernel/bidiagonal/merge.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// A root that does not converge is told to the error handler, unless the matrix held what is no number.
Info reported(const char* name, Info failure, idx k, CArray poles, CArray z) {
  if (std::isfinite(blas::dnrm2(k, poles) + blas::dnrm2(k, z))) first_wrong(name, {{true, -int(failure)}});
  return failure;
}

// The secular equation of order k > 1, a few roots at a time: each needs two columns of `room`.
struct Secular {
  idx k;
  CArray dsigma;
  DArray d, z, difl;
  DMat difr;
  idx parts, together;
  DMat room;

  // z becomes the one for which the computed roots are exact.
  Info solve(DArray weights) const {
    const double length = blas::dnrm2(k, z);
    to_one(length).apply(k, z);
    std::fill_n(weights.p, k, 1);
    for (const Span roots : Steps{{0, k}, together}) {
      const double pairs = double(k) * double(roots.n);
      const idx failed = first_failure(parts, roots.n, work_of_root * pairs, [&](idx i) {
        const idx j = roots.from + i;
        const DArray delta = &room(1, 2 * i - 1), sum = &room(1, 2 * i);
        const Info info = dlasd4(k, j, dsigma, z, delta, length * length, d(j), sum);
        difl(j) = -delta(j), difr(j, 1) = j < k ? -delta(j + 1) : 0;
        return info;
      });
      if (failed) return 1;
      parallel(parts, work_of_pair * pairs, [&](Team team) {
        const Span rows = deal(k, team, 8);
        for (idx i = 1; i <= roots.n; ++i)
          ps::weigh_by_root(roots.from + i, rows.from + 1, rows.end(), dsigma, &room(1, 2 * i - 1),
                            &room(1, 2 * i), weights);
      });
    }
    for (idx i = 1; i <= k; ++i) z(i) = sign(std::sqrt(std::fabs(weights(i))), z(i));
    return 0;
  }

  // Multiplies vf and vl by the right vectors, by way of the two columns of `products`.
  void update(DArray vf, DArray vl, DMat products, bool keep_lengths) const {
    parallel(parts, work_of_pair * double(k) * double(k), [&](Team team) {
      const DArray x = &room(1, team.rank + 1);
      const Span mine = deal(k, team);
      for (idx j = mine.from + 1; j <= mine.end(); ++j) {
        ps::vector_from_gaps(Right, k, j, dsigma, z, d(j), difl(j), difr(j, 1), x);
        const double length = blas::dnrm2(k, x);
        products(j, 1) = blas::xddot(k, x, vf) / length, products(j, 2) = blas::xddot(k, x, vl) / length;
        if (keep_lengths) difr(j, 2) = length;
      }
    });
    blas::xdcopy(k, products.down(1, 1), vf), blas::xdcopy(k, products.down(1, 2), vl);
  }
};

}  // namespace

Info dlasd7(idx icompq, idx nl, idx nr, idx sqre, idx& k, DArray d, DArray z, DArray, DArray vf, DArray vfw,
            DArray vl, DArray vlw, double alpha, double beta, DArray dsigma, Array<idx> merged,
            Array<idx> idxp, Array<idx> idxq, Array<idx> perm, idx& givptr, Array<idx> givcol, idx ldgcol,
            DMat givnum, double& c, double& s) {
  const idx centre = nl + 1, n = centre + nr, m = n + sqre;
  if (Info bad = first_wrong("DLASD7", {between(icompq, 0, 1, 1),
                                        {nl < 1, 2},
                                        {nr < 1, 3},
                                        between(sqre, 0, 1, 4),
                                        {ldgcol < n, 22},
                                        {givnum.ld < n, 24}}))
    return bad;
  // The upper vectors end with 0 in the node, and the lower ones begin with it.
  for (idx i = 1; i <= centre; ++i) z(i % centre + 1) = alpha * std::exchange(vl(i), 0);
  for (idx i = centre + 1; i <= m; ++i) z(i) = beta * std::exchange(vf(i), 0);
  std::rotate(&vf(1), &vf(centre), &vf(centre + 1));
  const SvdDeflation deflation(nl, nr, d, z, dsigma, idxp, merged, idxq,
                               max(std::fabs(alpha), std::fabs(beta)), 64);
  deflation.sort(vf), deflation.sort(vl);

  if (icompq == 1) givptr = 0;
  k = deflation.deflate([&](idx i, idx j, double c, double s) {
    Rotation{c, s}.turn(vf(i), vf(j)), Rotation{c, s}.turn(vl(i), vl(j));
    if (icompq == 0) return;
    ++givptr;
    givcol(givptr) = deflation.vector_at(j), givcol(ldgcol + givptr) = deflation.vector_at(i);
    givnum(givptr, 1) = s, givnum(givptr, 2) = c;
  });
  for (idx j = 2; j <= n; ++j) {
    vfw(j) = vf(idxp(j)), vlw(j) = vl(idxp(j));
    if (icompq == 1) perm(j) = deflation.vector_at(idxp(j));
  }
  blas::xdcopy(n - 1, vfw.from(2), vf.from(2)), blas::xdcopy(n - 1, vlw.from(2), vl.from(2));
  blas::xdcopy(n - k, dsigma.from(k + 1), d.from(k + 1));

  double cosine, sine;
  deflation.set_first_pole(sqre, cosine, sine);
  if (sqre == 1) {
    c = cosine, s = 0 - sine;
    Rotation{c, s}.turn(vf(m), vf(1)), Rotation{c, s}.turn(vl(m), vl(1));
  }
  return 0;
}

Info dlasd8(idx icompq, idx k, DArray d, DArray z, DArray vf, DArray vl, DArray difl, DMat difr,
            CArray dsigma, DArray work) {
  if (Info bad = first_wrong("DLASD8", {between(icompq, 0, 1, 1), {k < 1, 2}, {difr.ld < k, 9}})) return bad;
  if (k == 1) {
    difl(1) = d(1) = std::fabs(z(1));
    if (icompq == 1) difl(2) = difr(1, 2) = 1;
    return 0;
  }
  const idx parts = parts_for_order(k), together = 8 * parts;
  const Scratch<double> memory(parts > 1 ? 2 * together * k : 0);
  const Secular secular = memory ? Secular{k, dsigma, d, z, difl, difr, parts, together, {memory.get(), k}}
                                 : Secular{k, dsigma, d, z, difl, difr, 1, 1, {work.p, k}};
  if (Info failure = secular.solve(work.from(2 * k + 1))) return reported("DLASD4", failure, k, dsigma, z);
  secular.update(vf, vl, {&work(k + 1), k}, icompq == 1);
  return 0;
}

Info dlasd6(idx icompq, idx nl, idx nr, idx sqre, DArray d, DArray vf, DArray vl, double& alpha, double& beta,
            Array<idx> idxq, Array<idx> perm, idx& givptr, Array<idx> givcol, idx ldgcol, DMat givnum,
            double* poles, DArray difl, double* difr, DArray z, idx& k, double& c, double& s, DArray work,
            Array<idx> iwork) {
  const idx n = nl + nr + 1, m = n + sqre;
  if (Info bad = first_wrong("DLASD6", {between(icompq, 0, 1, 1),
                                        {nl < 1, 2},
                                        {nr < 1, 3},
                                        between(sqre, 0, 1, 4),
                                        {ldgcol < n, 14},
                                        {givnum.ld < n, 16}}))
    return bad;
  const DArray dsigma = work, rest = work.from(n + 1);
  return merge_scaled(nl, nr, d, alpha, beta, idxq, [&](idx& roots) -> Info {
    dlasd7(icompq, nl, nr, sqre, k, d, z, rest, vf, rest.from(m + 1), vl, rest.from(2 * m + 1), alpha, beta,
           dsigma, iwork, iwork.from(2 * n + 1), idxq, perm, givptr, givcol, ldgcol, givnum, c, s);
    roots = k;
    if (Info failure = dlasd8(icompq, k, d, z, vf, vl, difl, {difr, givnum.ld}, dsigma, rest))
      return reported("DLASD8", failure, k, dsigma, z);
    if (icompq == 1) std::copy_n(d.p, k, poles), std::copy_n(dsigma.p, k, poles + givnum.ld);
    return 0;
  });
}

}  // namespace lapack
