// The implicit QR iteration on an upper bidiagonal matrix. A sweep chases a bulge along an unreduced block
// with rotations from the right and from the left in turn, starting at the end with the larger diagonal
// entry; the e at the other end tends to 0. A sweep upwards is a sweep downwards on the matrix read
// backwards, with the two sides exchanged. Where a shift would drown the small singular values it is left
// out, and then the sweep subtracts nothing.
#include <algorithm>
#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/selection_sort.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

constexpr double tol = dlamch('T') * eps;

// A block of n + 1 rows in the order in which the sweep meets them.
struct Chase {
  idx n, step;
  DVec d, e;

  Chase(idx n, bool down, DArray d, DArray e)
      : n(n), step(down ? 1 : -1), d{&d(down ? 1 : n + 1), step}, e{&e(down ? 1 : n), step} {}

  void keep(DMat cs, idx k, double c, double s) const {
    if (step == 1) cs(k, 1) = c, cs(k, 2) = s;
    else cs(n + 1 - k, 1) = c, cs(n + 1 - k, 2) = -s;
  }

  void shifted(double shift, DMat first, DMat second) const {
    double f = (std::fabs(d(1)) - shift) * (sign(1, d(1)) + shift / d(1)), g = e(1);
    double diagonal = d(1), beside = e(1), c, s, r;
    for (idx k = 1; k <= n; ++k) {
      dlartg(f, g, c, s, r);
      keep(first, k, c, s);
      if (k > 1) e(k - 1) = r;
      f = c * diagonal + s * beside;
      beside = c * beside - s * diagonal;
      g = s * d(k + 1);
      diagonal = c * d(k + 1);

      dlartg(f, g, c, s, r);
      keep(second, k, c, s);
      d(k) = r;
      f = c * beside + s * diagonal;
      diagonal = c * diagonal - s * beside;
      if (k < n) g = s * e(k + 1), beside = c * e(k + 1);
    }
    d(n + 1) = diagonal;
    e(n) = f;
  }

  void unshifted(DMat first, DMat second) const {
    double c1 = 1, s1, c2 = 1, s2 = 0, r;
    for (idx k = 1; k <= n; ++k) {
      dlartg(d(k) * c1, e(k), c1, s1, r);
      if (k > 1) e(k - 1) = s2 * r;
      dlartg(c2 * r, d(k + 1) * s1, c2, s2, d(k));
      keep(first, k, c1, s1), keep(second, k, c2, s2);
    }
    const double last = d(n + 1) * c1;
    d(n + 1) = last * c2;
    e(n) = last * s2;
  }

  // Clears an e whose loss changes no singular value by more than tol of itself. If there is none, `least`
  // estimates the least value.
  bool deflates(double& least) const {
    if (std::fabs(e(n)) <= tol * std::fabs(d(n + 1))) {
      e(n) = 0;
      return true;
    }
    double mu = least = std::fabs(d(1));
    for (idx k = 1; k <= n; ++k) {
      if (std::fabs(e(k)) <= tol * mu) {
        e(k) = 0;
        return true;
      }
      mu = std::fabs(d(k + 1)) * (mu / (mu + std::fabs(e(k))));
      least = min(least, mu);
    }
    return false;
  }

  // The smaller singular value of the last two rows, or 0 if it would change nothing.
  double shift() const {
    double shift, unused;
    dlas2(d(n), e(n), d(n + 1), shift, unused);
    const double share = d(1) != 0 ? shift / d(1) : 0;
    return share * share < eps ? 0 : shift;
  }
};

struct Vectors {
  idx ncvt, nru, ncc;
  DMat vt, u, c;

  Info check(const char* name, char uplo, idx sqre, idx n, int shift) const {
    return first_wrong(
        name, {letter<Uplo>(uplo, 1), between(sqre, 0, 1, 2), size(n, 2 + shift), size(ncvt, 3 + shift),
               size(nru, 4 + shift), size(ncc, 5 + shift), holds(vt, ncvt > 0 ? n : 1, 9 + shift),
               holds(u, nru, 11 + shift), holds(c, ncc > 0 ? n : 1, 13 + shift)});
  }
  void exchange(idx i, idx k) const {
    if (ncvt > 0) blas::xdswap(ncvt, vt.right(i, 1), vt.right(k, 1));
    if (nru > 0) blas::xdswap(nru, u.down(1, i), u.down(1, k));
    if (ncc > 0) blas::xdswap(ncc, c.right(i, 1), c.right(k, 1));
  }
  void make_upper(idx n, idx sqre, DArray d, DArray e, DArray work) const {
    change_sides(n, sqre, d, e, work, work.from(n + 1));
    if (nru > 0) dlasr('R', 'V', 'F', nru, n + sqre, work, work.from(n + 1), u);
    if (ncc > 0) dlasr('L', 'V', 'F', n + sqre, ncc, work, work.from(n + 1), c);
  }
};

// Below this an e is negligible beside the least singular value.
double threshold(idx n, CArray d, CArray e) {
  double mu = std::fabs(d(1)), least = mu;
  for (idx i = 2; i <= n && least != 0; ++i) {
    mu = std::fabs(d(i)) * (mu / (mu + std::fabs(e(i - 1))));
    least = min(least, mu);
  }
  return max(6 * double(n) * double(n) * safe_minimum, tol * (least / std::sqrt(double(n))));
}

// Whether all e became 0 within 6 n^2 steps.
bool iterate(idx n, DArray d, DArray e, Batch& left, Batch& right) {
  const double negligible = threshold(n, d, e);
  std::int64_t steps = 6 * std::int64_t{n} * n;
  idx old_first = -1, old_last = -1;
  bool down = true;
  for (idx last = n; last > 1;) {
    if (steps < 0) return false;
    idx first = last;
    double largest = std::fabs(d(last));
    for (; first > 1 && !(std::fabs(e(first - 1)) <= negligible); --first)
      largest = max(largest, max(std::fabs(d(first - 1)), std::fabs(e(first - 1))));
    if (first > 1) e(first - 1) = 0;
    if (first == last - 1) {
      const DMat l = left.record(first, last, 'F'), r = right.record(first, last, 'F');
      dlasv2(d(first), std::exchange(e(first), 0), d(last), d(last), d(first), r(1, 2), r(1, 1), l(1, 2),
             l(1, 1));
    }
    if (first >= last - 1) {
      last = first - 1;
      continue;
    }

    if (first > old_last || last < old_first) down = std::fabs(d(first)) >= std::fabs(d(last));
    const Chase chase(last - first, down, d.from(first), e.from(first));
    double least;
    if (chase.deflates(least)) continue;
    old_first = first, old_last = last;
    steps -= chase.n;

    const double shift = double(n) * tol * (least / largest) <= max(eps, 0.01 * tol) ? 0 : chase.shift();
    const char direct = down ? 'F' : 'B';
    const DMat one = (down ? right : left).record(first, last, direct);
    const DMat two = (down ? left : right).record(first, last, direct);
    if (shift == 0) chase.unshifted(one, two);
    else chase.shifted(shift, one, two);
    if (std::isnan(chase.e(chase.n))) return false;  // no number of sweeps would get rid of it
    if (std::fabs(chase.e(chase.n)) <= negligible) chase.e(chase.n) = 0;
  }
  return true;
}

bool diagonalise(idx n, DArray d, DArray e, const Vectors& v, DArray work) {
  // The threshold has a floor near underflow, so a tiny matrix is scaled first, without rounding.
  const bool tiny = dlanst('M', n, d, e) < 0x1p-459;
  const auto scale = [&](double by) {
    if (tiny) blas::dscal(n, by, d), blas::dscal(n - 1, by, e);
  };
  const idx sweeps = ilaenv(BlockSize, "DBDSQR", ' ', n, serv::get_max_threads());
  Batch left(n, sweeps, work, {Right, v.nru, v.u}, {Left, v.ncc, v.c});
  Batch right(n, sweeps, work.from(2 * n - 1), {Left, v.ncvt, v.vt});
  scale(0x1p700);
  const bool converged = iterate(n, d, e, left, right);
  scale(0x1p-700);
  left.flush(), right.flush();
  return converged;
}

}  // namespace

void dlaq1(idx n, DArray d, DArray e, double shift, DMat cs, idx stride) {
  Chase(n, true, d, e).shifted(shift, cs, cs.from(1, 1 + 2 * stride));
}
void dlaq2(idx n, DArray d, DArray e, double shift, DMat cs, idx stride) {
  Chase(n - 1, false, d, e).shifted(shift, cs, cs.from(1, 1 + 2 * stride));
}
void dlaq3(idx n, DArray d, DArray e, DMat cs, idx stride) {
  Chase(n, true, d, e).unshifted(cs, cs.from(1, 1 + 2 * stride));
}
void dlaq4(idx n, DArray d, DArray e, DMat cs, idx stride) {
  Chase(n - 1, false, d, e).unshifted(cs, cs.from(1, 1 + 2 * stride));
}

void change_sides(idx n, idx sqre, DArray d, DArray e, DArray c, DArray s) {
  for (idx i = 1; i < n + sqre; ++i) {
    dlartg(d(i), e(i), c(i), s(i), d(i));
    if (i < n) e(i) = s(i) * d(i + 1), d(i + 1) *= c(i);
  }
}

Info dbdsqr(char uplo, idx n, idx ncvt, idx nru, idx ncc, DArray d, DArray e, DMat vt, DMat u, DMat c,
            DArray work) {
  const Vectors vectors{ncvt, nru, ncc, vt, u, c};
  if (Info bad = vectors.check("DBDSQR", uplo, 0, n, 0)) return bad;
  if (n > 1) {
    if (ncvt == 0 && nru == 0 && ncc == 0)
      if (const Info info = dlasq1(n, d, e, work); info != 2) return info;
    if (is(uplo, 'L')) vectors.make_upper(n, 0, d, e, work);
    if (!diagonalise(n, d, e, vectors, work))
      if (const idx left = n - 1 - std::count(e.p, e.p + n - 1, 0.0)) return left;
  }
  for (idx i = 1; i <= n; ++i) {
    if (d(i) < 0 && ncvt > 0) blas::dscal(ncvt, -1, vt.right(i, 1));
    d(i) = std::abs(d(i));  // of -0 too
  }
  // The least goes to the end first, and of equal ones the last.
  std::reverse(d.p, d.p + n);
  selection_sort(n, d, [&](idx i, idx k) { vectors.exchange(n + 1 - i, n + 1 - k); });
  std::reverse(d.p, d.p + n);
  return 0;
}

Info dlasdq(char uplo, idx sqre, idx n, idx ncvt, idx nru, idx ncc, DArray d, DArray e, DMat vt, DMat u,
            DMat c, DArray work) {
  const Vectors vectors{ncvt, nru, ncc, vt, u, c};
  if (Info bad = vectors.check("DLASDQ", uplo, sqre, n, 1)) return bad;
  if (n == 0) return 0;
  if (is(uplo, 'L')) {
    vectors.make_upper(n, sqre, d, e, work);
  } else if (sqre == 1) {
    change_sides(n, 1, d, e, work, work.from(n + 1));
    e(n) = 0;
    if (ncvt > 0) dlasr('L', 'V', 'F', n + 1, ncvt, work, work.from(n + 1), vt);
    vectors.make_upper(n, 0, d, e, work);
  }
  const Info info = dbdsqr('U', n, ncvt, nru, ncc, d, e, vt, u, c, work);
  selection_sort(n, d, [&](idx i, idx k) { vectors.exchange(i, k); });
  return info;
}

}  // namespace lapack
