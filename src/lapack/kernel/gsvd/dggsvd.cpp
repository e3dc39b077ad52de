// The preparation of Bai and Zha: a pivoted QR factorization tells the rank of B, and an RQ factorization
// gathers B in its last l columns. The same is done to A in the columns before those.
#include <algorithm>
#include <cmath>
#include <limits>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/gsvd/gsvd.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/qr/qr.hpp"

namespace lapack {
namespace {

// Zeros below the diagonal that begins in the first row and column `first`, and in the columns before it.
void clear_below(idx m, idx n, DMat a, idx first = 1) {
  for (idx j = 1; j <= n; ++j)
    for (idx i = max<idx>(1, j - first + 2); i <= m; ++i) a(i, j) = 0;
}

// A matrix whose columns are transformed along with those of another; it has no rows if it is not wanted.
struct Follower {
  idx rows;
  DMat a;
};

struct Compression {
  Array<idx> pivots;
  DArray tau, work;

  // A P = U R. Tells the rank, in which a NaN counts: what lies beyond the rank is wiped out.
  idx factor(idx m, idx n, DMat a, double tolerance, std::initializer_list<Follower> followers) const {
    std::fill_n(pivots.p, n, 0);
    dgeqpf(m, n, a, pivots, tau, work);
    for (const Follower& x : followers)
      if (x.rows > 0) dlapmt(true, x.rows, n, x.a, pivots);
    idx rank = 0;
    for (idx i = 1; i <= min(m, n); ++i) rank += !(std::abs(a(i, i)) <= tolerance);
    return rank;
  }

  void form_u(idx m, idx n, CMat a, DMat u) const {
    dlacpy('L', m, min(m, n), a, u);
    dorg2r(m, m, min(m, n), u, tau, work);
  }

  // Drops what R has beyond its rank, and makes the rest a triangle in the last columns.
  void gather(idx m, idx n, idx rank, DMat a, std::initializer_list<Follower> followers) const {
    clear_below(m, n, a);
    if (m > rank) dlaset('A', m - rank, n, 0, 0, a.from(rank + 1, 1));
    if (rank == n) return;
    dgerq2(rank, n, a, tau, work);
    for (const Follower& x : followers)
      if (x.rows > 0) dormr2('R', 'T', x.rows, n, rank, a, tau, x.a, work);
    clear_below(rank, n, a, n - rank + 1);
  }
};

}  // namespace

Info dggsvp(char jobu, char jobv, char jobq, idx m, idx p, idx n, DMat a, DMat b, double tola, double tolb,
            idx& k, idx& l, DMat u, DMat v, DMat q, Array<idx> iwork, DArray tau, DArray work) {
  const bool wantu = is(jobu, 'U'), wantv = is(jobv, 'V'), wantq = is(jobq, 'Q');
  if (Info bad = first_wrong(
          "DGGSVP", {letter(jobu, "UN", 1), letter(jobv, "VN", 2), letter(jobq, "QN", 3), size(m, 4),
                     size(p, 5), size(n, 6), holds(a, m, 8), holds(b, p, 10), holds(u, wantu ? m : 0, 16),
                     holds(v, wantv ? p : 0, 18), holds(q, wantq ? n : 0, 20)}))
    return bad;
  const Compression compression{iwork, tau, work};
  const Follower columns_of_q{wantq ? n : 0, q};
  if (wantq) dlaset('A', n, n, 0, 1, q);

  l = compression.factor(p, n, b, tolb, {{m, a}, columns_of_q});
  if (wantv) compression.form_u(p, n, b, v);
  compression.gather(p, n, l, b, {{m, a}, columns_of_q});

  const idx before = n - l;
  k = compression.factor(m, before, a, tola, {columns_of_q});
  if (m > 0) dorm2r('L', 'T', m, l, min(m, before), a, tau, a.from(1, before + 1), work);
  if (wantu) compression.form_u(m, before, a, u);
  compression.gather(m, before, k, a, {columns_of_q});

  if (m == k) return 0;
  const DMat corner = a.from(k + 1, before + 1);
  dgeqr2(m - k, l, corner, tau, work);
  if (wantu) dorm2r('R', 'N', m, m - k, min(m - k, l), corner, tau, u.from(1, k + 1), work);
  clear_below(m - k, l, corner);
  return 0;
}

Info dggsvd(char jobu, char jobv, char jobq, idx m, idx n, idx p, idx& k, idx& l, DMat a, DMat b,
            DArray alpha, DArray beta, DMat u, DMat v, DMat q, DArray work, Array<idx> iwork) {
  if (Info bad =
          first_wrong("DGGSVD", {letter(jobu, "UN", 1), letter(jobv, "VN", 2), letter(jobq, "QN", 3),
                                 size(m, 4), size(n, 5), size(p, 6), holds(a, m, 10), holds(b, p, 12),
                                 holds(u, is(jobu, 'U') ? m : 0, 16), holds(v, is(jobv, 'V') ? p : 0, 18),
                                 holds(q, is(jobq, 'Q') ? n : 0, 20)}))
    return bad;
  const double a_norm = dlange('1', m, n, a, work), b_norm = dlange('1', p, n, b, work);
  if (!std::isfinite(a_norm) || !std::isfinite(b_norm)) {  // no tolerance could tell a rank
    k = l = 0;
    for (const DArray x : {alpha, beta}) std::fill_n(x.p, n, std::numeric_limits<double>::quiet_NaN());
    return 1;
  }
  // The order of the factors keeps them in range.
  const auto tolerance = [&](idx rows, double norm) {
    const double size = double(max(rows, n));
    return norm > 1 ? size * (norm * ulp) : size * max(norm, safe_minimum) * ulp;
  };
  const double tola = tolerance(m, a_norm), tolb = tolerance(p, b_norm);
  // Where the rows of A lie in the row space of B, their rounding errors are left, which grow with the length
  // of the rows. The 1-norm of a single row is one entry.
  const double length = min(dlange('F', m, n, a, work), std::numeric_limits<double>::max());
  const double left_over = 4 * tolerance(m, length);
  dggsvp(jobu, jobv, jobq, m, p, n, a, b, max(tola, left_over), tolb, k, l, u, v, q, iwork, work,
         work.from(n + 1));
  idx cycles;
  const Info failed =
      dtgsja(jobu, jobv, jobq, m, p, n, k, l, a, b, tola, tolb, alpha, beta, u, v, q, work, cycles);

  blas::xdcopy(n, alpha, work);
  for (idx i = k + 1, last = min(m, k + l); i <= last; ++i) {
    iwork(i) = std::max_element(&work(i), &work(last) + 1) - work.p + 1;
    std::swap(work(i), work(iwork(i)));
  }
  return failed;
}

}  // namespace lapack
