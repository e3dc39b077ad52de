// Crawford's reduction. The split factor S of B is a product of matrices S(i) that differ from the identity
// in row i alone. inv(S(i))' A inv(S(i)) subtracts multiples of row and column i from the w before them,
// which would widen the band by w. Rotations that commute with all factors still to come take that back:
//
//   1. They first clear the last w - 1 entries of column i. Each leaves a fill in one of the columns before.
//   2. The factor then makes only one more, in column i - w.
//   3. The w fills are chased off the end together.
//
// That takes the lower rows of S, from the last one up. The upper rows are the same on the reversed matrix.
#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/kernel/band_reduction/rotated_band.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"

namespace lapack {
namespace {

// Some rows of X; none if it is not wanted.
struct Rows {
  idx n;
  DMat x;

  DVec column(idx j) const { return x.down(1, j); }
};

struct Phase {
  LowerBand<double> a;
  LowerBand<const double> s;
  Rows rotated, divided;  // the others are zero in the columns concerned

  double turn(idx p, idx first, Rotation g) const {
    if (rotated.n > 0) blas::xdrot(rotated.n, rotated.column(p), rotated.column(p + 1), g.c, g.s);
    return rotate(a, p, first, g);
  }
  // The fills of w neighbouring columns from `first` on, in rounds: a rotation meets the fills of its
  // neighbours.
  void chase(idx first, idx w, double* fill) const {
    for (; first + a.kd < a.n; first += a.kd)
      for (idx i = 0, k = first; i < w && k + a.kd < a.n; ++i, ++k)
        if (fill[i] != 0) fill[i] = turn(k + a.kd, k + 1, annihilate(a(k + a.kd, k), fill[i]));
  }

  void divide(idx i, idx w) const {
    const idx top = max(1, i - a.kd), bottom = min(a.n, i + a.kd);
    for (idx j = i; j <= bottom; ++j) a(j, i) /= s(i, i);
    for (idx j = top; j <= i; ++j) a(i, j) /= s(i, i);
    for (idx k = i - w; k < i; ++k) {
      for (idx j = top; j < i - w; ++j) a(k, j) -= s(i, k) * a(i, j);
      for (idx j = i - w; j <= k; ++j)
        a(k, j) = a(k, j) - s(i, j) * a(i, k) - s(i, k) * a(i, j) + a(i, i) * s(i, j) * s(i, k);
    }
    for (idx k = i - w; k < i; ++k)
      for (idx j = i; j <= min(a.n, k + a.kd); ++j) a(j, k) -= s(i, k) * a(j, i);
    if (divided.n == 0) return;
    blas::dscal(divided.n, 1 / s(i, i), divided.column(i));
    for (idx k = i - w; k < i; ++k) blas::xdaxpy(divided.n, -s(i, k), divided.column(i), divided.column(k));
  }

  // The rows of S down to `last`, which reach back to column `leftmost`.
  void run(idx last, idx leftmost, double* fill) const {
    for (idx i = a.n; i >= last; --i) {
      const idx w = min(s.kd, i - leftmost), first = i - w;
      for (idx k = min(i, a.n - a.kd) - 1; k > first; --k) {
        const idx p = k + a.kd;
        double r = a(p, i), gone = a(p + 1, i);
        const Rotation g = annihilate(r, gone);
        fill[k - first] = 0;
        g.turn(a(p, k), fill[k - first]);
        double other = turn(p, k + 1, g);
        a(p, i) = r, a(p + 1, i) = 0;
        chase(p, 1, &other);
      }
      divide(i, w);
      if (w == 0 || first + a.kd >= a.n) continue;
      fill[0] = -s(i, first) * a(first + a.kd + 1, i);
      chase(first, w, fill);
    }
  }
};

}  // namespace

Info dsbgst(char vect, char uplo, idx n, idx ka, idx kb, DMat ab, CMat bb, DMat x, DArray work) {
  const bool wanted = is(vect, 'V');
  if (Info bad = first_wrong("DSBGST", {letter(vect, "NV", 1), letter<Uplo>(uplo, 2), size(n, 3), size(ka, 4),
                                        between(kb, 0, ka, 5), holds_band(ab, {ka}, 7),
                                        holds_band(bb, {kb}, 9), holds(x, wanted ? n : 1, 11)}))
    return bad;
  if (n == 0) return 0;
  if (wanted) dlaset('A', n, n, 0, 1, x);
  const idx m = split_point(n, kb);
  const auto a = LowerBand<double>::of(as<Uplo>(uplo), n, ka, ab);
  const auto s = LowerBand<const double>::of(as<Uplo>(uplo), n, kb, bb);
  const Rows lower = wanted ? Rows{n - m, x.from(m + 1, 1)} : Rows{};
  Phase{a, s, lower, lower}.run(m + 1, 1, work.p);
  const DMat backwards = wanted ? DMat{&x(1, n), -x.ld} : DMat{};
  Phase{a.reversed(), s.reversed(), {wanted * m, backwards}, {wanted * n, backwards}}.run(n + 1 - m,
                                                                                          n + 1 - m, work.p);
  return 0;
}

}  // namespace lapack
