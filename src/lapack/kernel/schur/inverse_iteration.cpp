// Inverse iteration with H - w = L U for an eigenvalue w. One solution with U turns almost any small vector
// into a large one along the eigenvector; if it has not grown enough, another one is tried, orthogonal to
// those before. A left vector is the right vector, read backwards, of H mirrored in its antidiagonal and the
// conjugate of w.
#include <algorithm>
#include <limits>

#include "blas/blas.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/schur/blocks.hpp"
#include "lapack/kernel/schur/complex.hpp"
#include "lapack/kernel/schur/schur.hpp"
#include "lapack/kernel/triangular/scaled.hpp"

namespace lapack {
namespace {

using namespace schur;

struct InverseIteration {
  bool mirrored, complex;
  idx n;
  DArray re, im;  // the iterate
  DMat b;         // U, with the imaginary part of (i, j) at (j + 1, i)
  DArray norms;
  double eps3, small, big;

  Complex u(idx i, idx j) const { return {b(i, j), complex ? b(j + 1, i) : 0}; }
  void set_u(idx i, idx j, Complex value) const {
    b(i, j) = value.re;
    if (complex) b(j + 1, i) = value.im;
  }
  void scale_by(double factor) const {
    blas::dscal(n, factor, re);
    if (complex) blas::dscal(n, factor, im);
  }
  void mirror() const {
    if (mirrored) std::reverse(re.p, re.p + n);
    if (mirrored && complex) std::reverse(im.p, im.p + n);
  }

  // With row interchanges. L is dropped: it would only change the vector to begin with.
  void factor(CMat h, Complex w) const {
    const auto entry = [&](idx i, idx j) { return mirrored ? h(n + 1 - j, n + 1 - i) : h(i, j); };
    const auto shifted = [&](idx i, idx j) { return i == j ? entry(i, j) - w : Complex(entry(i, j)); };
    for (idx j = 1; j <= n; ++j) set_u(1, j, shifted(1, j));
    for (idx i = 1; i <= n; ++i) {
      const double below = i < n ? entry(i + 1, i) : 0;
      if (modulus(u(i, i)) < std::abs(below)) {
        const Complex l = u(i, i) / below;
        for (idx j = i + 1; j <= n; ++j) set_u(i + 1, j, u(i, j) - l * shifted(i + 1, j));
        for (idx j = i; j <= n; ++j) set_u(i, j, shifted(i + 1, j));
      } else {
        if (magnitude(u(i, i)) == 0) set_u(i, i, eps3);
        const Complex l = below == 0 ? Complex() : Complex(below) / u(i, i);
        for (idx j = i + 1; j <= n; ++j) set_u(i + 1, j, shifted(i + 1, j) - l * u(i, j));
      }
      if (complex)
        norms(i) = i == n ? 0 : blas::dasum(n - i, b.right(i, i + 1)) + blas::dasum(n - i, b.down(i + 2, i));
    }
  }

  // x := scale inv(U) x; tells the scale.
  double solve_complex() const {
    double scale = 1, largest = 1;
    const auto shrink = [&](double factor) { scale_by(factor), scale *= factor, largest *= factor; };
    for (idx i = n; i >= 1; --i) {
      if (largest > 1 && norms(i) > big / largest) shrink(1 / largest);
      Complex x(re(i), im(i));
      for (idx j = i + 1; j <= n; ++j) x = x - u(i, j) * Complex(re(j), im(j));
      if (const double pivot = magnitude(u(i, i)); pivot <= small) {  // a vector of the null space
        std::fill_n(re.p, n, 0.0), std::fill_n(im.p, n, 0.0);
        x = {1, 1}, scale = 0, largest = 1;
      } else {
        if (const double size = magnitude(x); pivot < 1 && size > pivot * big) {
          shrink(1 / size);
          x = x / size;
        }
        x = x / u(i, i);
        largest = max(largest, magnitude(x));
      }
      re(i) = x.re, im(i) = x.im;
    }
    return scale;
  }

  void begin_again(idx attempt) const {
    const double root = std::sqrt(double(n));
    std::fill_n(re.p, n, eps3 / (root + 1));
    re(1) = eps3;
    re(n - attempt + 1) -= eps3 * root;
    if (complex) std::fill_n(im.p, n, 0.0);
  }

  bool converges() const {
    for (idx attempt = 1;; ++attempt) {
      double scale;
      mirror();
      if (complex) scale = solve_complex();
      else dlatrs('U', 'N', 'N', attempt == 1 ? 'N' : 'Y', n, b, re, scale, norms);
      mirror();
      const double size = blas::dasum(n, re) + (complex ? blas::dasum(n, im) : 0);
      if (size >= 0.1 / std::sqrt(double(n)) * scale) return true;
      if (attempt == n || std::isnan(size)) return false;
      begin_again(attempt);
    }
  }
};

// Tells the columns that the selected vectors take. A pair is selected at its first member from here on.
idx count_selected(idx n, Array<idx> select, CArray wi) {
  idx columns = 0;
  for (idx k = 1; k <= n; ++k) {
    const bool pair = wi(k) != 0, whole = pair && k < n;
    if (select(k) != 0 || (whole && select(k + 1) != 0)) {
      columns += pair ? 2 : 1;
      if (pair) select(k) = 1;
    }
    if (whole) select(++k) = 0;
  }
  return columns;
}

// Moves eigenvalue k away from the selected ones from `first` on, so that it gets a vector of its own.
void move_apart(idx first, idx k, Array<const idx> select, DArray wr, CArray wi, double eps3) {
  for (idx i = k - 1; i >= first; --i)
    if (select(i) != 0 && std::abs(wr(i) - wr(k)) + std::abs(wi(i) - wi(k)) < eps3) {
      wr(k) = max(wr(k) + eps3, std::nextafter(wr(k), std::numeric_limits<double>::infinity()));
      i = k;
    }
}

}  // namespace

Info dlaein(bool rightv, bool noinit, idx n, CMat h, double wr, double wi, DArray vr, DArray vi, DMat b,
            DArray work, double eps3, double smlnum, double bignum) {
  if (n < 1) return 0;
  const bool complex = wi != 0;
  const InverseIteration iteration{!rightv, complex, n, vr, vi, b, work, eps3, smlnum, bignum};
  if (noinit) {
    std::fill_n(vr.p, n, eps3);
    if (complex) std::fill_n(vi.p, n, 0.0);
  } else {
    const double wanted = eps3 * std::sqrt(double(n));
    const double length = dlapy2(blas::dnrm2(n, vr), complex ? blas::dnrm2(n, vi) : 0);
    iteration.scale_by(wanted / max(length, max(1.0, wanted) * smlnum));
  }
  iteration.factor(h, {wr, rightv ? wi : -wi});
  const bool converged = iteration.converges();
  Largest largest;
  for (idx i = 1; i <= n; ++i) largest.take(std::abs(vr(i)) + (complex ? std::abs(vi(i)) : 0));
  if (largest.value != 0) iteration.scale_by(1 / largest.value);
  return !converged;
}

Info dhsein(char side, char eigsrc, char initv, Array<idx> select, idx n, CMat h, DArray wr, CArray wi,
            DMat vl, DMat vr, idx mm, idx& m, DArray work, Array<idx> ifaill, Array<idx> ifailr) {
  const bool left = is_any(side, "LB"), right = is_any(side, "RB");
  if (Info bad = first_wrong(
          "DHSEIN", {letter(side, "LRB", 1), letter(eigsrc, "QN", 2), letter(initv, "NU", 3), size(n, 5),
                     holds(h, n, 7), holds(vl, left ? n : 0, 11), holds(vr, right ? n : 0, 13)}))
    return bad;
  m = count_selected(n, select, wi);
  if (Info bad = first_wrong("DHSEIN", {{mm < m, 14}})) return bad;
  const double small = safe_minimum * (double(n) / ulp);
  double eps3 = 0;
  Block block{0, 0};  // of the diagonal, in which the eigenvalue was found
  idx failures = 0;
  for (idx k = 1, column = 1; k <= n; ++k) {
    if (select(k) == 0) continue;
    if (k > block.last) {
      block = is(eigsrc, 'Q') ? Block{k, k} : Block{1, n};
      while (block.first > 1 && h(block.first, block.first - 1) != 0) --block.first;
      while (block.last < n && h(block.last + 1, block.last) != 0) ++block.last;
      const double norm = dlanhs('I', block.order(), h.from(block.first, block.first), work);
      if (Info bad = first_wrong("DHSEIN", {{std::isnan(norm), 6}})) return bad;
      eps3 = norm > 0 ? norm * ulp : small;
    }
    move_apart(block.first, k, select, wr, wi, eps3);
    const idx parts = wi(k) != 0 ? 2 : 1, last = column + parts - 1;
    const auto find = [&](bool rightv, Block rows, DMat v, Array<idx> ifail) {
      const bool failed = dlaein(rightv, is(initv, 'N'), rows.order(), h.from(rows.first, rows.first), wr(k),
                                 wi(k), &v(rows.first, column), &v(rows.first, last), {work.p, n + 1},
                                 work.from(n * n + n + 1), eps3, small, (1 - ulp) / small);
      if (failed) failures += parts;
      ifail(column) = ifail(last) = failed ? k : 0;
      for (idx i = 1; i <= n; ++i)
        if (i < rows.first || i > rows.last) v(i, column) = v(i, last) = 0;
    };
    if (left) find(false, {block.first, n}, vl, ifaill);
    if (right) find(true, {1, block.last}, vr, ifailr);
    column += parts;
  }
  return failures;
}

}  // namespace lapack
