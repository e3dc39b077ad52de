// The implicit QL iteration. A sweep takes Wilkinson's shift from the top 2 x 2 block, starts a bulge at the
// bottom and chases it up by plane rotations; e(1) then falls cubically, and d(1) is an eigenvalue. That
// suits a matrix whose entries grow downwards. The QR iteration, for the other kind, is the same on the rows
// in reverse order.
#include <algorithm>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/auxiliary/selection_sort.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"
#include "lapack/kernel/tridiagonal/tridiagonal.hpp"
#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

using std::fabs, std::sqrt;

// Some rows of T, counted from the end at which the eigenvalues appear.
struct Rows {
  idx n;
  DVec d, e;

  Rows(idx n, DVec d, DVec e) : n(n), d(d), e(e) {}
  Rows(idx n, DArray diagonal, DArray beside, bool reversed)
      : Rows(n, reversed ? DVec{&diagonal(n), -1} : diagonal, reversed ? DVec{&beside(n - 1), -1} : beside) {}
  bool reversed() const { return d.inc < 0; }
  Rows part(idx first, idx last) const { return {last - first + 1, d.from(first), e.from(first)}; }
  // Where they begin in memory.
  double* top_d() const { return reversed() ? &d(n) : d.p; }
};

// The rotations go to the two columns of cs, if there is one, in the order and with the signs of dlasr.
void sweep(Rows t, DMat cs) {
  const auto [n, d, e] = t;
  double g = (d(2) - d(1)) / (2 * e(1)), r = dlapy2(g, 1), c = 1, s = 1, p = 0;
  g = d(n) - d(1) + e(1) / (g >= 0 ? g + r : g - r);
  for (idx i = n - 1; i >= 1; --i) {
    const double b = c * e(i);
    dlartg(g, s * e(i), c, s, r);
    if (i < n - 1) e(i + 1) = r;
    g = d(i + 1) - p;
    r = (d(i) - g) * s + (c + c) * b;
    p = s * r;
    d(i + 1) = g + p;
    g = c * r - b;
    if (!cs.p) continue;
    if (t.reversed()) cs(n - i, 1) = c, cs(n - i, 2) = s;
    else cs(i, 1) = c, cs(i, 2) = -s;
  }
  d(1) -= p, e(1) = g;
}

// With the rotations themselves, which a batch may collect for the vectors.
struct WithRotations {
  static constexpr bool squares = false;
  Batch* batch;
  const double* d;

  static bool negligible(double e, double above, double below) {
    return e * e <= (eps * eps * fabs(above)) * fabs(below) + safe_minimum;
  }
  DMat record(Rows t) const {
    const idx first = t.top_d() - d + 1;
    return batch ? batch->record(first, first + t.n - 1, t.reversed() ? 'F' : 'B') : DMat{};
  }
  void step(Rows t) const { sweep(t, record(t)); }
  void solve_two(Rows t) const {
    double* const two = t.top_d();
    const DMat cs = record(t);
    if (batch) dlaev2(two[0], t.e(1), two[1], two[0], two[1], cs(1, 1), cs(1, 2));
    else dlae2(two[0], t.e(1), two[1], two[0], two[1]);
  }
};

// The variant of Pal, Walker and Kahan, on the squares of e and of the cosines and sines.
struct RootFree {
  static constexpr bool squares = true;

  static bool negligible(double e, double above, double below) {
    return fabs(e) <= eps * eps * fabs(above * below) + safe_minimum;
  }
  static void step(Rows t) {
    const auto [n, d, e] = t;
    const double root = sqrt(e(1)), g = (d(2) - d(1)) / (2 * root);
    const double shift = d(1) - root / (g + sign(dlapy2(g, 1), g));
    double c = 1, s = 0, gamma = d(n) - shift, p = gamma * gamma;
    for (idx i = n - 1; i >= 1; --i) {
      // A square that underflows has lost its digits, and dividing by c would carry that into large entries.
      if (p < safe_minimum * max(1., e(i))) [[unlikely]]
        p = gamma = 0;
      const double b = e(i), r = p + b, old_c = c, old_gamma = gamma;
      if (i < n - 1) e(i + 1) = s * r;
      c = p / r, s = b / r;
      gamma = c * (d(i) - shift) - s * old_gamma;
      d(i + 1) = old_gamma + (d(i) - gamma);
      p = c != 0 ? gamma * (gamma / c) : old_c * b;
    }
    e(1) = s * p, d(1) = shift + gamma;
  }
  static void solve_two(Rows t) { dlae2(t.d(1), sqrt(t.e(1)), t.d(2), t.d(1), t.d(2)); }
};

// False when the sweeps were used up. Between tiny entries a bulge can underflow, so that the shift never
// arrives at the top. When an eigenvalue is long in coming, entries of e below `faint` are therefore dropped.
template <class Variant>
bool diagonalize(const Variant& variant, Rows t, double faint, idx& sweeps_left) {
  for (idx first = 1, tries = 0; first < t.n;) {
    if (++tries % 30 == 0)
      for (idx i = first; i < t.n; ++i)
        if (fabs(t.e(i)) < (Variant::squares ? faint * faint : faint)) t.e(i) = 0;
    idx last = first;
    while (last < t.n && !variant.negligible(t.e(last), t.d(last), t.d(last + 1))) ++last;
    if (last < t.n) t.e(last) = 0;
    if (last == first + 1) {
      variant.solve_two(t.part(first, last));
      t.e(first) = 0;
    }
    if (last <= first + 1) first = last + 1, tries = 0;
    else if (sweeps_left-- > 0) variant.step(t.part(first, last));
    else return false;
  }
  return true;
}

// Block by block, each scaled so that the squares of its entries stay in range.
template <class Variant>
Info iterate(const Variant& variant, idx n, DArray d, DArray e) {
  idx sweeps_left = 30 * n;
  for (idx first = 1, last; first < n; first = last + 1) {
    last = end_of_block(n, d, e, first);
    if (last < n) e(last) = 0;
    const idx order = last - first + 1;
    if (order == 1) continue;
    const DArray block_d = d.from(first), block_e = e.from(first);
    const IntoRange range(dlanst('M', order, block_d, block_e), 0x1p-405, 0x1p511 / 3);
    range.apply(order, block_d), range.apply(order - 1, block_e);
    if (Variant::squares)
      for (idx i = first; i < last; ++i) e(i) *= e(i);
    const Rows block(order, block_d, block_e, fabs(d(last)) < fabs(d(first)));
    const bool converged =
        std::isfinite(range.norm) && diagonalize(variant, block, eps * eps * range.scaled, sweeps_left);
    range.undo(order, block_d);
    if (converged) continue;
    if (!Variant::squares) range.undo(order - 1, block_e);
    return n - 1 - std::count(e.p, e.p + (n - 1), 0.0);
  }
  return 0;
}

Info check(std::string_view name, char compz, idx n, DMat z) {
  return first_wrong(name, {letter(compz, "NVI", 1), size(n, 2), holds(z, is(compz, 'N') ? 1 : n, 6)});
}

}  // namespace

idx end_of_block(idx n, CArray d, CArray e, idx row) {
  while (row < n && e(row) != 0 && !(fabs(e(row)) <= sqrt(fabs(d(row))) * sqrt(fabs(d(row + 1))) * eps))
    ++row;
  return row;
}

void sort_with_vectors(idx n, DArray d, DMat z) {
  selection_sort(n, d, [&](idx i, idx k) { blas::xdswap(n, z.down(1, i), z.down(1, k)); });
}

void dlaq6(idx icompz, idx rotations, DArray d, DArray e, DArray w, idx offset) {
  sweep({rotations + 1, d, e, false}, {icompz > 0 ? w.p : nullptr, offset});
}
void dlaq5(idx icompz, idx rotations, DArray d, DArray e, DArray w, idx offset) {
  sweep({rotations + 1, d, e, true}, {icompz > 0 ? w.p : nullptr, offset});
}

Info dsteqr(char compz, idx n, DArray d, DArray e, DMat z, DArray work) {
  if (Info bad = check("DSTEQR", compz, n, z)) return bad;
  if (is(compz, 'I')) dlaset('A', n, n, 0, 1, z);
  if (n <= 1) return 0;
  if (is(compz, 'N')) {
    if (Info failed = iterate(WithRotations{nullptr, d.p}, n, d, e)) return failed;
    return dlasrt('I', n, d);
  }
  Batch batch(n, ilaenv_steqr(BlockSize, "DSTEQR", ' ', n, serv::get_max_threads()), work, {Right, n, z});
  const Info failed = iterate(WithRotations{&batch, d.p}, n, d, e);
  batch.flush();
  if (!failed) sort_with_vectors(n, d, z);
  return failed;
}

Info dsterf(idx n, DArray d, DArray e) {
  if (Info bad = first_wrong("DSTERF", {size(n, 1)})) return bad;
  if (Info failed = iterate(RootFree{}, n, d, e)) return failed;
  return dlasrt('I', n, d);
}

// T = B B' with the lower bidiagonal B = L sqrt(D), so its eigenvectors are the left singular vectors of B.
Info dpteqr(char compz, idx n, DArray d, DArray e, DMat z, DArray work) {
  if (Info bad = check("DPTEQR", compz, n, z)) return bad;
  const bool vectors = !is(compz, 'N');
  if (is(compz, 'I') || (vectors && n == 1)) dlaset('A', n, n, 0, 1, z);
  if (n <= 1) return 0;
  if (Info indefinite = dpttrf(n, d, e)) return indefinite;
  for (idx i = 1; i <= n; ++i) d(i) = sqrt(d(i));
  for (idx i = 1; i < n; ++i) e(i) *= d(i);
  const DMat none{nullptr, 1};
  if (Info failed = dbdsqr('L', n, 0, vectors ? n : 0, 0, d, e, none, z, none, work))
    return failed < 0 ? failed : Info(n + failed);
  for (idx i = 1; i <= n; ++i) d(i) *= d(i);
  return 0;
}

}  // namespace lapack
