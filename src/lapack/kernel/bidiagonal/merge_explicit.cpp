// The vectors of the two halves are grouped by where they are not zero, so that the products skip the zeros:
//
//   centre upper lower both
//   [  0     x     0    x  ]   nl rows       The rows of VT2 stand in the same order;
//   [  1     0     0    0  ]                 its first is not zero in either half.
//   [  0     0     x    x  ]   nr rows
#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/bidiagonal/merge.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

enum Type : idx { UpperHalf = 1, LowerHalf, BothHalves, Deflated };

// Columns 2 to n of U2 and rows of VT2 := the vectors source(j). VT is read column by column.
template <class Source>
void gather(idx n, idx m, CMat u, CMat vt, DMat u2, DMat vt2, Source source) {
  parallel(parts_for_order(n), 2 * work_of_entry * double(n) * double(n + m), [&](Team team) {
    const Span mine = deal(n - 1, team), columns = deal(m, team);
    for (idx j = mine.from + 2; j <= mine.end() + 1; ++j)
      blas::xdcopy(n, u.down(1, source(j)), u2.down(1, j));
    constexpr idx most = 1024;
    for (const Span rows : Steps{{2, n - 1}, most}) {
      idx from[most];
      for (idx i = 0; i < rows.n; ++i) from[i] = source(rows.from + i);
      for (idx j = columns.from + 1; j <= columns.end(); ++j)
        for (idx i = 0; i < rows.n; ++i) vt2(rows.from + i, j) = vt(from[i], j);
    }
  });
}

// The secular equation of order k > 1. Until the products, U and VT hold its vectors as columns.
struct Secular {
  const ps::Singular& kernels;
  idx k;
  CArray dsigma;
  DArray z;
  DMat q, u, vt;
  Array<const idx> idxc;
  idx parts = parts_for_order(k);
  double pairs = double(k) * double(k);

  // The computed roots are the exact ones for a z near the given one, and only its vectors are orthogonal.
  Info solve(DArray d) const {
    blas::xdcopy(k, z, q.down(1, 1));
    const double length = blas::dnrm2(k, z);
    to_one(length).apply(k, z);
    const auto root = [&](idx j) {
      return kernels.dlasd4(k, j, dsigma, z, &u(1, j), length * length, d(j), &vt(1, j));
    };
    if (first_failure(parts, k, work_of_root * pairs, root)) return 1;
    parallel(parts, work_of_pair * pairs, [&](Team team) {
      const Span rows = deal(k, team, 8);
      kernels.squared_weights(k, rows.from + 1, rows.end(), dsigma, u, vt, z);
      for (idx i = rows.from + 1; i <= rows.end(); ++i) z(i) = sign(std::sqrt(std::fabs(z(i))), q(i, 1));
    });
    return 0;
  }

  void normalise(DArray x) const { kernels.divide_by(k, blas::dnrm2(k, x), x); }
  idx grouped(idx j) const { return j == 1 ? 1 : idxc(j); }

  // Both kinds are formed, and the left ones become the columns of Q.
  void left_vectors() const {
    parallel(parts, work_of_pair * pairs, [&](Team team) {
      const Span mine = deal(k, team);
      for (idx i = mine.from + 1; i <= mine.end(); ++i) {
        kernels.vectors_of_root(k, dsigma, z, &u(1, i), &vt(1, i));
        normalise(&u(1, i)), normalise(&vt(1, i));
        for (idx j = 1; j <= k; ++j) q(j, i) = u(grouped(j), i);
      }
    });
  }
  // The right ones become its rows.
  void right_vectors() const {
    parallel(parts, work_of_pair * pairs, [&](Team team) {
      for (const Span rows : Steps{deal(k, team, 8), 16})
        for (idx j = 1; j <= k; ++j)
          for (idx i = rows.from + 1; i <= rows.end(); ++i) q(i, j) = vt(grouped(j), i);
    });
  }
};

void multiply(idx m, idx n, idx k, CMat a, CMat b, double beta, DMat c) {
  if (k > 0) eager_worker.gemm(NoTrans, NoTrans, m, n, k, 1, a, b, beta, c);
  else if (beta == 0) dlaset('A', m, n, 0, 0, c);
}

}  // namespace

Info dlasd2(idx nl, idx nr, idx sqre, idx& k, DArray d, DArray z, double alpha, double beta, DMat u, DMat vt,
            DArray dsigma, DMat u2, DMat vt2, Array<idx> idxp, Array<idx> merged, Array<idx> idxc,
            Array<idx> idxq, Array<idx> coltyp) {
  const idx centre = nl + 1, n = centre + nr, m = n + sqre;
  if (Info bad = first_wrong("DLASD2", {{u.ld < n, 10},
                                        {vt.ld < m, 12},
                                        {u2.ld < n, 15},
                                        {vt2.ld < m, 17},
                                        {nl < 1, 1},
                                        {nr < 1, 2},
                                        between(sqre, 0, 1, 3)}))
    return bad;
  for (idx i = 1; i <= centre; ++i) z(i % centre + 1) = alpha * vt(i, centre);
  for (idx i = centre + 1; i <= m; ++i) z(i) = beta * vt(i, centre + 1);
  const SvdDeflation deflation(nl, nr, d, z, dsigma, idxp, merged, idxq,
                               max(std::fabs(alpha), std::fabs(beta)), 8);
  for (idx j = 2; j <= n; ++j) coltyp(j) = deflation.vector_at(j) <= nl ? UpperHalf : LowerHalf;
  k = deflation.deflate([&](idx i, idx j, double c, double s) {
    const idx x = deflation.vector_at(i), y = deflation.vector_at(j);
    blas::xdrot(n, u.down(1, x), u.down(1, y), c, s);
    blas::xdrot(m, vt.right(x, 1), vt.right(y, 1), c, s);
    if (coltyp(j) != coltyp(i)) coltyp(j) = BothHalves;
  });
  for (idx j = k + 1; j <= n; ++j) coltyp(idxp(j)) = Deflated;

  const auto counts =
      group_by_type(2, n, [&](idx j) { return coltyp(idxp(j)); }, [&](idx j, idx place) { idxc(place) = j; });
  // coltyp may have only three elements, and nothing needs the last count.
  std::copy_n(counts.begin(), min(n, Deflated), coltyp.p);
  gather(n, m, u, vt, u2, vt2, [&](idx j) { return deflation.vector_at(idxp(idxc(j))); });

  double c, s;
  deflation.set_first_pole(sqre, c, s);
  for (idx i = 1; i <= n; ++i) u2(i, 1) = i == centre;
  for (idx j = 1; j <= m; ++j)
    if (sqre == 0) vt2(1, j) = vt(centre, j);
    else if (j <= centre) vt2(1, j) = c * vt(centre, j), vt2(m, j) = vt(m, j) = -(s * vt(centre, j));
    else vt2(1, j) = s * vt(m, j), vt2(m, j) = vt(m, j) *= c;

  blas::xdcopy(n - k, dsigma.from(k + 1), d.from(k + 1));
  dlacpy('A', n, n - k, u2.from(1, k + 1), u.from(1, k + 1));
  dlacpy('A', n - k, m, vt2.from(k + 1, 1), vt.from(k + 1, 1));
  return 0;
}

Info dlasd3_with(const ps::Singular* kernels, DLASD3_PARAMETERS) {
  const idx centre = nl + 1, n = centre + nr, m = n + sqre;
  if (Info bad = first_wrong("DLASD3", {between(k, 1, n, 4),
                                        {q.ld < k, 7},
                                        {u.ld < n, 10},
                                        {u2.ld < n, 12},
                                        {vt.ld < m, 14},
                                        {vt2.ld < m, 16},
                                        {nl < 1, 1},
                                        {nr < 1, 2},
                                        between(sqre, 0, 1, 3)}))
    return bad;
  if (k == 1) {
    d(1) = std::fabs(z(1));
    blas::xdcopy(m, vt2.right(1, 1), vt.right(1, 1));
    for (idx i = 1; i <= n; ++i) u(i, 1) = z(1) > 0 ? u2(i, 1) : -u2(i, 1);
    return 0;
  }
  const Secular secular{kernels ? *kernels : kernel_table<ps::Singular>(), k, dsigma, z, q, u, vt, idxc};
  if (Info failure = secular.solve(d)) return failure;
  secular.left_vectors();
  if (k == 2) {
    multiply(n, k, k, u2, q, 0, u);
    secular.right_vectors();
    multiply(k, m, k, q, vt2, 0, vt);
    return 0;
  }

  const idx upper = ctot(UpperHalf), lower = ctot(LowerHalf), both = ctot(BothHalves);
  const idx first_lower = 2 + upper, first_both = first_lower + lower;
  multiply(nl, k, upper, u2.from(1, 2), q.from(2, 1), 0, u);
  multiply(nl, k, both, u2.from(1, first_both), q.from(first_both, 1), 1, u);
  blas::xdcopy(k, q.right(1, 1), u.right(centre, 1));
  multiply(nr, k, lower + both, u2.from(centre + 1, first_lower), q.from(first_lower, 1), 0,
           u.from(centre + 1, 1));

  secular.right_vectors();
  multiply(k, centre, 1 + upper, q, vt2, 0, vt);
  multiply(k, centre, both, q.from(1, first_both), vt2.from(first_both, 1), 1, vt);
  // The centre takes the place of the last upper vector, next to the others that the lower half needs.
  const idx moved = 1 + upper;
  if (upper > 0) {
    blas::xdcopy(k, q.down(1, 1), q.down(1, moved));
    blas::xdcopy(m - centre, vt2.right(1, centre + 1), vt2.right(moved, centre + 1));
  }
  multiply(k, m - centre, 1 + lower + both, q.from(1, moved), vt2.from(moved, centre + 1), 0,
           vt.from(1, centre + 1));
  return 0;
}

Info dlasd1(idx nl, idx nr, idx sqre, DArray d, double& alpha, double& beta, DMat u, DMat vt, Array<idx> idxq,
            Array<idx> iwork, DArray work) {
  if (Info bad = first_wrong("DLASD1", {{nl < 1, 1}, {nr < 1, 2}, between(sqre, 0, 1, 3)})) return bad;
  const idx n = nl + nr + 1, m = n + sqre;
  const DArray z = work, dsigma = z.from(m + 1);
  const DMat u2{&dsigma(n + 1), n}, vt2{&u2(1, n + 1), m};
  const Array<idx> idxc = iwork.from(n + 1), idxp = iwork.from(3 * n + 1), coltyp = iwork.from(2 * n + 1);
  return merge_scaled(nl, nr, d, alpha, beta, idxq, [&](idx& k) {
    if (Info bad = dlasd2(nl, nr, sqre, k, d, z, alpha, beta, u, vt, dsigma, u2, vt2, idxp, iwork, idxc, idxq,
                          coltyp))
      return bad;
    return dlasd3(nl, nr, sqre, k, d, {&vt2(1, m + 1), k}, dsigma, u, u2, vt, vt2, idxc, coltyp, z);
  });
}

}  // namespace lapack
