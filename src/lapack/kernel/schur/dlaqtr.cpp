// Substitution with a Schur form, or with one that has an imaginary first row and diagonal. Before each step
// a bound on the unknowns and the norm of a column tell whether the right-hand side must be scaled down.
#include "blas/blas.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/schur/blocks.hpp"
#include "lapack/kernel/schur/complex.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace {

using namespace schur;

constexpr double small = safe_minimum / ulp, big = 1 / small;

struct QuasiTriangular {
  bool transposed, complex;
  idx n;
  CMat t;
  CArray b;
  double w;
  Parts x;
  DArray norms;
  double floor = 0, largest = 0, scale = 1;
  idx perturbed = 0;

  void scale_by(double factor) { x.scale(1, n, factor), scale *= factor, largest *= factor; }
  double norm_of(Block j) const { return max(norms(j.first), norms(j.last)); }

  void prepare() {
    double norm = dlange('M', n, n, t, nullptr);
    if (complex) norm = max(max(norm, std::abs(w)), dlange('M', n, 1, {b.p, n}, nullptr));
    floor = max(small, ulp * norm);
    for (idx j = 1; j <= n; ++j)
      norms(j) = blas::dasum(j - 1, t.down(1, j)) + (complex && j > 1 ? std::abs(b(j)) : 0);
    largest = largest_magnitude(n * x.count, {x.columns.p});
    if (largest > big) scale_by(big / largest);
  }

  void divide(Block j) {
    const idx k = j.first;
    const double imaginary = !complex ? 0 : (transposed ? -1 : 1) * (k == 1 && !j.pair() ? b(1) : w);
    if (j.pair()) {
      double entries[4], own, norm;
      const Parts solution{{entries, 2}, x.count};
      if (dlaln2(transposed, 2, x.count, floor, 1, t.from(k, k), 1, 1, x.columns.from(k, 1), 0, -imaginary,
                 solution.columns, own, norm))
        perturbed = 2;
      if (own != 1) scale_by(own);
      x.set(k, solution(1)), x.set(k + 1, solution(2));
      return;
    }
    Complex pivot(t(k, k), imaginary);
    double size = magnitude(pivot);
    if (size < floor) pivot.re = size = floor, perturbed = 1;
    if (size < 1 && magnitude(x(k)) > big * size) scale_by(1 / magnitude(x(k)));
    x.set(k, x(k) / pivot);
  }

  void solve_upwards() {
    for (const Block j : Blocks(t, {1, n}, Upwards)) {
      divide(j);
      const double size = x.largest(j.first, j.last);
      if (!j.pair() && magnitude(x(j.first)) == 0) continue;
      if (size > 1 && norm_of(j) > (big - largest) / size) scale_by(1 / size);
      for (idx k = j.first; k <= j.last && j.first > 1; ++k) {
        for (idx part = 1; part <= x.count; ++part)
          blas::xdaxpy(j.first - 1, -x.columns(k, part), t.down(1, k), x.columns.down(1, part));
        if (complex) x.set(1, x(1) - Complex(0, b(k)) * x(k));
      }
      largest = x.largest(1, j.first - 1);
    }
  }

  void solve_downwards() {
    for (const Block j : Blocks(t, {1, n})) {
      if (largest > 1 && norm_of(j) > (big - x.largest(j.first, j.last)) / largest) scale_by(1 / largest);
      for (idx k = j.first; k <= j.last && j.first > 1; ++k) {
        for (idx part = 1; part <= x.count; ++part)
          x.columns(k, part) -= blas::xddot(j.first - 1, t.down(1, k), x.columns.down(1, part));
        if (complex) x.set(k, x(k) + Complex(0, b(k)) * x(1));
      }
      divide(j);
      largest = max(largest, x.largest(j.first, j.last));
    }
  }
};

}  // namespace

Info dlaqtr(bool ltran, bool lreal, idx n, CMat t, CArray b, const double& w, double& scale, DArray x,
            DArray work) {
  if (n <= 0) return 0;
  QuasiTriangular system{ltran, !lreal, n, t, b, lreal ? 0 : w, {{x.p, n}, lreal ? 1 : 2}, work};
  system.prepare();
  if (ltran) system.solve_downwards();
  else system.solve_upwards();
  scale = system.scale;
  return system.perturbed;
}

}  // namespace lapack
