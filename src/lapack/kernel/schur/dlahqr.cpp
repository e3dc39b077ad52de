// The double-shift QR iteration of Francis. A sweep begins with the reflector that the first column of
// (H - s1)(H - s2) asks for. That puts a bulge below the subdiagonal, and further reflectors of order 3 chase
// it down and out of the matrix. With the eigenvalues of the last two rows as shifts, an entry at the end of
// the subdiagonal soon becomes negligible, and one or two eigenvalues split off.
#include "lapack/kernel/schur/complex.hpp"
#include "lapack/kernel/schur/iteration.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace schur {

bool negligible(CMat h, idx k, Block active, double tiny, bool without_measure) {
  const double below = std::abs(h(k, k - 1));
  if (below <= tiny) return true;
  double beside = std::abs(h(k - 1, k - 1)) + std::abs(h(k, k));
  if (beside == 0) {
    if (k - 2 >= active.first) beside += std::abs(h(k - 1, k - 2));
    if (k + 1 <= active.last) beside += std::abs(h(k + 1, k));
  }
  if (!(below <= ulp * beside)) return false;
  const double above = std::abs(h(k - 1, k)), last = std::abs(h(k, k)),
               gap = std::abs(h(k - 1, k - 1) - h(k, k));
  const double scale = max(last, gap) + max(below, above),
               measure = min(last, gap) * (max(last, gap) / scale);
  return (without_measure && measure == 0) ||
         min(below, above) * (max(below, above) / scale) <= max(tiny, ulp * measure);
}

Turn standardize(DMat t, idx k, double* wr, double* wi) {
  double cosine, sine;
  dlanv2(t(k, k), t(k, k + 1), t(k + 1, k), t(k + 1, k + 1), wr[0], wi[0], wr[1], wi[1], cosine, sine);
  return rotation(k, cosine, sine);
}

void eigenvalues_of_pair(CMat t, idx k, double* wr, double* wi) {
  double copy[]{t(k, k), t(k + 1, k), t(k, k + 1), t(k + 1, k + 1)};
  standardize({copy, 2}, 1, wr, wi);
}

}  // namespace schur
namespace {

using namespace schur;

constexpr int most_sweeps = 31;  // for one deflation

// The shifts are this number and its conjugate. Of two real eigenvalues the one nearer to h22 is taken twice.
Complex shift_of(double h11, double h12, double h21, double h22) {
  const double scale = std::abs(h11) + std::abs(h12) + std::abs(h21) + std::abs(h22);
  if (scale == 0) return 0;
  h11 /= scale, h12 /= scale, h21 /= scale, h22 /= scale;
  const double mean = (h11 + h22) / 2, determinant = (h11 - mean) * (h22 - mean) - h12 * h21;
  const double root = std::sqrt(std::abs(determinant));
  if (determinant >= 0) return scale * Complex(mean, root);
  return scale * (std::abs(mean + root - h22) <= std::abs(mean - root - h22) ? mean + root : mean - root);
}

// After 10 and after 20 sweeps in vain an exceptional shift breaks the symmetry that may have stalled them.
Complex shift_for(CMat h, Block active, int sweeps) {
  const auto [l, i] = active;
  if (sweeps != 10 && sweeps != 20) return shift_of(h(i - 1, i - 1), h(i - 1, i), h(i, i - 1), h(i, i));
  const idx k = sweeps == 10 ? l : i - 2;
  const double s = std::abs(h(k + 1, k)) + std::abs(h(k + 2, k + 1));
  const double diagonal = 0.75 * s + (sweeps == 10 ? h(l, l) : h(i, i));
  return shift_of(diagonal, -0.4375 * s, s, diagonal);
}

// The sweep may begin below two small entries of the subdiagonal. Tells that row, and its first column in v.
idx starting_row(CMat h, Block active, Complex shift, double (&v)[3]) {
  for (idx m = active.last - 2;; --m) {
    const double shifted = h(m, m) - shift.re;
    const double scale = std::abs(shifted) + std::abs(shift.im) + std::abs(h(m + 1, m));
    const double h21 = h(m + 1, m) / scale;
    v[0] = h21 * h(m, m + 1) + shifted * (shifted / scale) + shift.im * (shift.im / scale);
    v[1] = h21 * (h(m, m) + h(m + 1, m + 1) - shift.re - shift.re);
    v[2] = h21 * h(m + 2, m + 1);
    const double sum = std::abs(v[0]) + std::abs(v[1]) + std::abs(v[2]);
    for (double& entry : v) entry /= sum;
    if (m == active.first) return m;
    const double diagonal = std::abs(h(m - 1, m - 1)) + std::abs(h(m, m)) + std::abs(h(m + 1, m + 1));
    if (std::abs(h(m, m - 1)) * (std::abs(v[1]) + std::abs(v[2])) <= ulp * std::abs(v[0]) * diagonal)
      return m;
  }
}

void apply(const Similarity& s, Block active, const Turn& turn, idx first_column, idx last_row) {
  turn_rows(turn, s.h, {first_column, s.reach(active).last});
  turn_columns(turn, s.h, {s.reach(active).first, last_row});
  if (s.wantz) turn_columns(turn, s.z, s.z_rows);
}

void double_shift_sweep(const Similarity& s, Block active, Complex shift) {
  double v[3];
  const idx start = starting_row(s.h, active, shift, v);
  for (idx k = start; k < active.last; ++k) {
    const Turn turn = reflector(k, min<idx>(3, active.last - k + 1), k == start ? v : &s.h(k, k - 1));
    if (k == start && k > active.first) s.h(k, k - 1) *= 1 - turn.a;
    apply(s, active, turn, k, min(k + 3, active.last));
  }
}

}  // namespace

Info dlahqr(bool wantt, bool wantz, idx n, idx ilo, idx ihi, DMat h, DArray wr, DArray wi, idx iloz, idx ihiz,
            DMat z) {
  if (n == 0) return 0;
  const Similarity s{wantt, wantz, n, h, {iloz, ihiz}, z};
  const double tiny = Similarity::tiny(ihi - ilo + 1);
  for (idx j = ilo; j <= ihi - 2; ++j)  // the way of the bulge
    for (idx i = j + 2; i <= min(j + 3, ihi); ++i) h(i, j) = 0;

  for (idx last = ihi; last >= ilo;) {
    Block active{ilo, last};
    for (int sweeps = 0;; ++sweeps) {
      if (sweeps == most_sweeps) return last;
      idx k = last;
      while (k > active.first && !negligible(h, k, {ilo, ihi}, tiny, false)) --k;
      active.first = k;
      if (k > ilo) h(k, k - 1) = 0;
      if (active.order() <= 2) break;
      double_shift_sweep(s, active, shift_for(h, active, sweeps));
    }
    const idx k = active.first;
    if (active.pair()) apply(s, active, standardize(h, k, &wr(k), &wi(k)), k + 2, k - 1);
    else wr(k) = h(k, k), wi(k) = 0;
    last = k - 1;
  }
  return 0;
}

}  // namespace lapack
