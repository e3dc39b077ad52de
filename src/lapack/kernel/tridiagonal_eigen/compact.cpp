// The merge for callers who do not form the eigenvectors of T. A node of their tree records what its merge
// did to the vectors of its two children: rotations G, a permutation P, and the vectors S of the secular
// equation,
//
//   Q = diag(Q1, Q2) G P diag(S, I).
//
// A merge needs only the two rows of Q at its cut. They begin at the two leaves that touch the cut and go
// through the records of their ancestors.
#include "lapack/kernel/tridiagonal_eigen/rank_one.hpp"
#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"
#include "serv/helpers.hpp"

namespace lapack {

Info dlaeda(idx n, idx tlvls, idx curlvl, idx curpbm, Array<const idx> prmptr, Array<const idx> perm,
            Array<const idx> givptr, Array<const idx> givcol, CArray givnum, CArray q, Array<const idx> qptr,
            DArray z, DArray ztemp) {
  if (Info bad = first_wrong("DLAEDA", {size(n, 1)})) return bad;
  if (n == 0) return 0;
  const idx middle = n / 2 + 1;
  const auto order = [&](idx node) { return idx(0.5 + std::sqrt(double(qptr(node + 1) - qptr(node)))); };
  const auto left_of_cut = [&](idx level) {
    return tree_entry(tlvls, level, ((2 * curpbm + 1) << (curlvl - level - 1)) - 1);
  };
  const auto pass_through = [&](idx node, DArray row) {
    for (idx r = givptr(node); r < givptr(node + 1); ++r)
      blas::xdrot(1, row.from(givcol(2 * r - 1)), row.from(givcol(2 * r)), givnum(2 * r - 1), givnum(2 * r));
    const idx length = prmptr(node + 1) - prmptr(node), k = order(node);
    for (idx i = 1; i <= length; ++i) ztemp(i) = row(perm(prmptr(node) + i - 1));
    if (k > 0) blas::xdgemv(Trans, k, k, 1, {&q(qptr(node)), k}, ztemp, 0, row);
    blas::xdcopy(length - k, ztemp.from(k + 1), row.from(k + 1));
  };

  const idx leaf = left_of_cut(0), above = order(leaf), below = order(leaf + 1);
  for (idx i = 1; i <= n; ++i) z(i) = 0;
  blas::xdcopy(above, {&q(qptr(leaf) + above - 1), above}, z.from(middle - above));
  blas::xdcopy(below, {&q(qptr(leaf + 1)), below}, z.from(middle));
  for (idx level = 1; level < curlvl; ++level) {
    const idx node = left_of_cut(level);
    pass_through(node, z.from(middle - (prmptr(node + 1) - prmptr(node))));
    pass_through(node + 1, z.from(middle));
  }
  return 0;
}

Info dlaed8(idx icompq, idx& k, idx n, idx qsiz, DArray d, DMat q, Array<idx> indxq, double& rho, idx cut,
            DArray z, DArray dlamda, DMat q2, DArray w, Array<idx> perm, idx& rotations, Array<idx> givcol,
            DArray givnum, Array<idx> indxp, Array<idx> indx) {
  if (Info bad = first_wrong("DLAED8", {between(icompq, 0, 1, 1),
                                        size(n, 3),
                                        {icompq == 1 && qsiz < n, 4},
                                        holds(q, n, 7),
                                        between(cut, min(1, n), n, 10),
                                        holds(q2, n, 14)}))
    return bad;
  rotations = 0;
  if (n == 0) return 0;
  normalize(n, cut, rho, z, indxq);
  for (idx i = 1; i <= n; ++i) dlamda(i) = d(indxq(i)), w(i) = z(indxq(i));
  dlamrg(cut, n - cut, dlamda, 1, 1, indx);
  for (idx i = 1; i <= n; ++i) d(i) = dlamda(indx(i)), z(i) = w(indx(i));
  const auto column = [&](idx i) { return indxq(indx(i)); };

  const double tolerance = 8 * eps * largest_magnitude(n, d);
  if (rho * largest_magnitude(n, z) <= tolerance) {
    k = 0;
    for (idx j = 1; j <= n; ++j) perm(j) = column(j);
  } else {
    k = deflate(
        n, d, z, rho, tolerance, [](idx j) { return j; }, indxp,
        [&](idx p, idx j, double c, double s) {
          const idx r = ++rotations;
          givcol(2 * r - 1) = column(p), givcol(2 * r) = column(j), givnum(2 * r - 1) = c, givnum(2 * r) = s;
          if (icompq == 1) blas::xdrot(qsiz, q.down(1, column(p)), q.down(1, column(j)), c, s);
          const double old = d(p);
          d(p) = old * c * c + d(j) * s * s, d(j) = old * s * s + d(j) * c * c;
        });
    for (idx j = 1; j <= n; ++j) dlamda(j) = d(indxp(j)), perm(j) = column(indxp(j));
    for (idx j = 1; j <= k; ++j) w(j) = z(indxp(j));
    for (idx j = k + 1; j <= n; ++j) d(j) = dlamda(j);
  }
  if (icompq == 0) return 0;
  for (idx j = 1; j <= n; ++j) blas::xdcopy(qsiz, q.down(1, perm(j)), q2.down(1, j));
  if (k < n) dlacpy('A', qsiz, n - k, q2.from(1, k + 1), q.from(1, k + 1));
  return 0;
}

Info dlaed9(idx k, idx kstart, idx kstop, idx n, DArray d, DMat q, double rho, DArray dlamda, DArray w,
            DMat s) {
  if (Info bad = first_wrong("DLAED9", {size(k, 1),
                                        between(kstart, 1, max(1, k), 2),
                                        between(max(1, kstop), kstart, max(1, k), 3),
                                        {n < k, 4},
                                        holds(q, k, 7),
                                        holds(s, k, 12)}))
    return bad;
  if (k == 0) return 0;
  const idx parts = parts_for_roots(k, serv::get_max_threads());
  if (Info failed = find_roots(k, kstart, kstop, dlamda, w, rho, d, q, parts)) return failed;
  if (k <= 2) {
    xdlacpy('A', k, k, q, s);
    return 0;
  }
  recover_weights(k, dlamda, q, w, s.p, parts);
  parallel(parts, work_of_pair * double(k) * double(k), [&](Team team) {
    for (idx j = 1 + team.rank; j <= k; j += team.size) {
      for (idx i = 1; i <= k; ++i) q(i, j) = w(i) / q(i, j);
      const double factor = 1 / blas::dnrm2(k, q.down(1, j));
      for (idx i = 1; i <= k; ++i) s(i, j) = q(i, j) * factor;
    }
  });
  return 0;
}

Info dlaed7(idx icompq, idx n, idx qsiz, idx tlvls, idx curlvl, idx curpbm, DArray d, DMat q,
            Array<idx> indxq, double& rho, idx cut, DArray qstore, Array<idx> qptr, Array<idx> prmptr,
            Array<idx> perm, Array<idx> givptr, Array<idx> givcol, DArray givnum, DArray work,
            Array<idx> iwork) {
  if (Info bad = first_wrong("DLAED7", {between(icompq, 0, 1, 1),
                                        size(n, 2),
                                        {icompq == 1 && qsiz < n, 3},
                                        holds(q, n, 9),
                                        between(cut, min(1, n), n, 12)}))
    return bad;
  if (n == 0) return 0;
  const DArray z = work, poles = work.from(n + 1), w = work.from(2 * n + 1);
  const DMat q2{&work(3 * n + 1), icompq == 1 ? qsiz : n};
  dlaeda(n, tlvls, curlvl, curpbm, prmptr, perm, givptr, givcol, givnum, qstore, qptr, z, poles);

  const idx node = tree_entry(tlvls, curlvl, curpbm);
  if (curlvl == tlvls)
    qptr(node) = prmptr(node) = givptr(node) = 1;  // the other records have done their work
  idx k, rotations;
  dlaed8(icompq, k, n, qsiz, d, q, indxq, rho, cut, z, poles, q2, w, perm.from(prmptr(node)), rotations,
         givcol.from(2 * givptr(node) - 1), givnum.from(2 * givptr(node) - 1), iwork.from(3 * n + 1), iwork);
  prmptr(node + 1) = prmptr(node) + n, givptr(node + 1) = givptr(node) + rotations;
  if (k > 0) {
    const DMat vectors{&qstore(qptr(node)), k};
    if (Info failed = dlaed9(k, 1, k, n, d, {q2.p + n * q2.ld, k}, rho, poles, w, vectors)) return failed;
    if (icompq == 1) blas::dgemm(NoTrans, NoTrans, qsiz, k, k, 1, q2, vectors, 0, q);
  }
  qptr(node + 1) = qptr(node) + k * k;
  order_merged(n, k, d, indxq);
  return 0;
}

}  // namespace lapack
