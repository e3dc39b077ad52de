// Merges two solved halves. With T = diag(T1, T2) + rho v v' and Ti = Qi Di Qi', the eigenvalues of T are
// those of D + rho z z', where z = Q' v is the last row of Q1 and the first of Q2 (rank_one.hpp). The columns
// of Q that do not deflate are grouped by where they are not zero, so that the last product skips the zero
// blocks:
//
//     upper  both  lower
//   [   x     x     0   ]   n1 rows
//   [   0     x     x   ]   n2 rows
#include "lapack/kernel/tridiagonal_eigen/rank_one.hpp"
#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

enum Type : idx { UpperRows = 1, BothHalves, LowerRows, Deflated };

// The columns of one half of the rows as they are packed: the upper block first, then the lower one.
struct Half {
  idx first_row, rows, first_column, columns, offset;

  bool has(idx column) const { return column >= first_column && column < first_column + columns; }
  idx end() const { return offset + rows * columns; }
};
// From k and the first two counts, since a COLTYP of N elements need not hold more.
std::array<Half, 2> halves(idx n, idx n1, idx k, const idx* count) {
  const Half upper{1, n1, 1, n1 > 0 ? count[0] + count[1] : 0, 0};
  return {upper, {n1 + 1, n - n1, count[0] + 1, k - count[0], upper.end()}};
}

void copy(idx m, idx n, CMat a, DMat b, idx parts) { (parts > 1 ? dlacpy : xdlacpy)('A', m, n, a, b); }

// Column indx(j) of Q goes to place j of q2. The deflated ones follow the two blocks and then return to Q.
void pack(idx n, idx n1, const idx* count, DMat q, Array<const idx> indx, DArray q2, idx parts) {
  const idx k = n - count[3];
  const auto blocks = halves(n, n1, k, count);
  const DMat deflated{q2.p + blocks[1].end(), n};
  parallel(parts_for_roots(n / 2, parts), work_of_entry * double(n) * double(n), [&](Team team) {
    for (idx j = 1 + team.rank; j <= n; j += team.size) {
      if (j > k) blas::xdcopy(n, q.down(1, indx(j)), deflated.down(1, j - k));
      for (const Half& h : blocks)
        if (h.has(j))
          blas::xdcopy(h.rows, q.down(h.first_row, indx(j)),
                       {q2.p + h.offset + (j - h.first_column) * h.rows});
    }
  });
  if (k < n) copy(n, n - k, deflated, q.from(1, k + 1), parts);
}

// Returns how many columns there are of each type.
std::array<idx, 4> deflate_and_pack(idx n, idx n1, DArray d, DMat q, Array<idx> indxq, double& rho, DArray z,
                                    DArray poles, DArray w, DArray q2, Array<idx> indx, Array<idx> indxc,
                                    Array<idx> indxp, Array<idx> type, idx parts) {
  normalize(n, n1, rho, z, indxq);
  for (idx i = 1; i <= n; ++i) poles(i) = d(indxq(i));
  dlamrg(n1, n - n1, poles, 1, 1, indxc);
  for (idx i = 1; i <= n; ++i) indx(i) = indxq(indxc(i));

  const double largest_z = largest_magnitude(n, z);
  const double tolerance = 8 * eps * max(largest_magnitude(n, d), largest_z);
  std::array<idx, 4> count{0, 0, 0, n};
  if (!(rho * largest_z <= tolerance)) {
    for (idx j = 1; j <= n; ++j) type(j) = j <= n1 ? UpperRows : LowerRows;
    const idx k = deflate(n, d, z, rho, tolerance, indx, indxp, [&](idx p, idx j, double c, double s) {
      if (type(p) != type(j)) type(j) = BothHalves;
      blas::xdrot(n, q.down(1, p), q.down(1, j), c, s);
      const double old = d(p);
      d(p) = old * (c * c) + d(j) * (s * s), d(j) = old * (s * s) + d(j) * (c * c);
    });
    for (idx j = 1; j <= k; ++j) poles(j) = d(indxp(j)), w(j) = z(indxp(j));
    for (idx j = k + 1; j <= n; ++j) type(indxp(j)) = Deflated;
    count = group_by_type(
        1, n, [&](idx j) { return type(indxp(j)); },
        [&](idx j, idx place) { indx(place) = indxp(j), indxc(place) = j; });
  }
  pack(n, n1, count.data(), q, indx, q2, parts);
  const DArray values = count[3] < n ? z : poles;
  for (idx j = 1; j <= n; ++j) values(j) = d(indx(j));
  for (idx j = n - count[3] + 1; j <= n; ++j) d(j) = values(j);
  return count;
}

// Turns the differences in Q into the unit eigenvectors of the secular equation, their rows in grouped order.
// s has room for k numbers for each thread.
void form_vectors(idx k, DMat q, CArray w, Array<const idx> indx, DArray s, idx parts) {
  parallel(parts, work_of_pair * double(k) * double(k), [&](Team team) {
    const DArray x = s.from(1 + team.rank * k);
    for (idx j = 1 + team.rank; j <= k; j += team.size) {
      for (idx i = 1; i <= k; ++i) x(i) = w(i) / q(i, j);
      const double length = blas::dnrm2(k, x);
      for (idx i = 1; i <= k; ++i) q(i, j) = x(indx(i)) / length;
    }
  });
}

Info solve_and_multiply(idx k, idx n, idx n1, DArray d, DMat q, double rho, CArray poles, CArray q2,
                        Array<const idx> indx, const idx* count, DArray w, DArray s, idx parts) {
  if (k == 0) return 0;
  const idx team = parts_for_roots(k, parts);
  if (Info failed = find_roots(k, 1, k, poles, w, rho, d, q, team)) return failed;
  if (k > 2) {
    recover_weights(k, poles, q, w, s, team);
    form_vectors(k, q, w, indx, s, team);
  } else if (k == 2) {  // these are unit vectors already
    for (idx j = 1; j <= 2; ++j) {
      w(1) = q(1, j), w(2) = q(2, j);
      q(1, j) = w(indx(1)), q(2, j) = w(indx(2));
    }
  }
  // The lower rows first: the upper block has at most n1 columns, so its factor is still there afterwards.
  const auto blocks = halves(n, n1, k, count);
  for (const Half& h : {blocks[1], blocks[0]}) {
    const DMat factor{s.p, max(1, h.columns)}, result = q.from(h.first_row, 1);
    const CMat block{q2.p + h.offset, max(1, h.rows)};
    copy(h.columns, k, q.from(h.first_column, 1), factor, team);
    if (h.columns == 0) xdlaset('A', h.rows, k, 0, 0, result);
    else if (team > 1) blas::dgemm(NoTrans, NoTrans, h.rows, k, h.columns, 1, block, factor, 0, result);
    else blas::xdgemm(NoTrans, NoTrans, h.rows, k, h.columns, 1, block, factor, 0, result);
  }
  return 0;
}

}  // namespace

Info merge(idx n, DArray d, DMat q, Array<idx> indxq, double& rho, idx cut, DArray work, Array<idx> iwork,
           idx parts) {
  const DArray z = work, poles = work.from(n + 1), w = work.from(2 * n + 1), q2 = work.from(3 * n + 1);
  const Array<idx> indxc = iwork.from(n + 1);
  for (idx j = 1; j <= n; ++j) z(j) = q(j <= cut ? cut : cut + 1, j);
  const auto count = deflate_and_pack(n, cut, d, q, indxq, rho, z, poles, w, q2, iwork, indxc,
                                      iwork.from(3 * n + 1), iwork.from(2 * n + 1), parts);
  const idx k = n - count[3];
  const DArray s = q2.from(1 + halves(n, cut, k, count.data())[1].end());
  if (Info failed = solve_and_multiply(k, n, cut, d, q, rho, poles, q2, indxc, count.data(), w, s, parts))
    return failed;
  order_merged(n, k, d, indxq);
  return 0;
}

Info dlaed1(idx n, DArray d, DMat q, Array<idx> indxq, double& rho, idx cut, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DLAED1", {size(n, 1), holds(q, n, 4), between(cut, min(1, n / 2), n / 2, 7)}))
    return bad;
  return n == 0 ? Info(0) : merge(n, d, q, indxq, rho, cut, work, iwork, serv::get_max_threads());
}

Info dlaed2(idx& k, idx n, idx n1, DArray d, DMat q, Array<idx> indxq, double& rho, DArray z, DArray dlamda,
            DArray w, DArray q2, Array<idx> indx, Array<idx> indxc, Array<idx> indxp, Array<idx> coltyp) {
  if (Info bad = first_wrong("DLAED2", {size(n, 2), holds(q, n, 6), between(n1, min(1, n / 2), n / 2, 3)}))
    return bad;
  if (n == 0) return 0;
  const auto count = deflate_and_pack(n, n1, d, q, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp,
                                      serv::get_max_threads());
  k = n - count[3];
  for (idx t = 1; k > 0 && t <= 4; ++t) coltyp(t) = count[t - 1];
  return 0;
}

Info dlaed3(idx k, idx n, idx n1, DArray d, DMat q, double rho, DArray dlamda, CArray q2,
            Array<const idx> indx, Array<const idx> ctot, DArray w, DArray s) {
  if (Info bad = first_wrong("DLAED3", {size(k, 1), {n < k, 2}, holds(q, n, 6)})) return bad;
  return solve_and_multiply(k, n, n1, d, q, rho, dlamda, q2, indx, ctot.p, w, s, serv::get_max_threads());
}

}  // namespace lapack
