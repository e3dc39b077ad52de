#include "lapack/kernel/schur/hessenberg_solver.hpp"

#include <algorithm>
#include <utility>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/schur/vectors.hpp"

namespace lapack::schur {
namespace {

void interchange(idx i, Parts x) {
  for (idx k = 1; k <= x.count; ++k) std::swap(x.columns(i, k), x.columns(i + 1, k));
}

}  // namespace

HessenbergSolver::HessenbergSolver(idx n, bool pencil, double h_norm, double t_norm, Work work)
    : n_(n), h_norm_(h_norm), t_norm_(t_norm) {
  h_ = work.take(n, n), u_ = work.take(n, 2 * n), steps_ = work.take(n, 3);
  if (pencil) t_ = work.take(n, n);
}

void HessenbergSolver::keep(CMat h, CMat t) const {
  const double by_h = 1 / h_norm_, by_t = 1 / t_norm_;
  for (idx j = 1; j <= n_; ++j) {
    for (idx i = 1; i <= min(j + 1, n_); ++i) h_(j, i) = by_h * h(i, j);
    for (idx i = 1; i <= j && t_.p; ++i) t_(j, i) = by_t * t(i, j);
  }
}

double HessenbergSolver::norm_of_row(idx i) const {
  const idx first = max(i - 1, 1);
  return blas::dnrm2(n_ - first + 1, h_.down(first, i));
}

void HessenbergSolver::factor(Eigenvalue value) {
  parts_ = value.w.im == 0 ? 1 : 2;
  for (idx i = 1; i <= n_; ++i) {
    const idx first = max(i - 1, 1), length = n_ - first + 1;
    const Parts own = row(i, first);
    blas::xdcopy(length, h_.down(first, i), own.columns.down(1, 1));
    if (parts_ == 2) std::fill_n(&own.columns(1, 2), length, 0.0);
    if (t_.p) {
      own.scale(1, length, value.beta * h_norm_);
      for (idx k = 1; k <= parts_; ++k)
        blas::xdaxpy(n_ - i + 1, -(k == 1 ? value.w.re : value.w.im) * t_norm_, t_.down(i, i),
                     row(i, i).columns.down(1, k));
    } else {
      own.set(i - first + 1, own(i - first + 1) - value.w);
    }
    if (i > 1) eliminate(i - 1);
  }
  finish_row(n_);
}

// Takes the reciprocal of the pivot, which is the use that it has.
void HessenbergSolver::finish_row(idx i) const {
  const Complex pivot = row(i, i)(1);
  const double square = pivot.re * pivot.re + pivot.im * pivot.im;
  row(i, i).set(1, square < ulp * ulp ? 1 / ulp : 1 / square * conjugate(pivot));
}

// Clears the entry below the diagonal in column i.
void HessenbergSolver::eliminate(idx i) const {
  const Parts upper = row(i, i), lower = row(i + 1, i);
  const bool interchange = magnitude(upper(1)) < magnitude(lower(1));
  for (idx k = 1; k <= parts_ && interchange; ++k)
    blas::xdswap(n_ - i + 1, upper.columns.down(1, k), lower.columns.down(1, k));
  finish_row(i);
  const Complex factor = lower(1) * upper(1);
  add(n_ - i, -1 * factor, row(i, i + 1), row(i + 1, i + 1));
  steps_(i, 1) = factor.re, steps_(i, 2) = factor.im, steps_(i, 3) = interchange;
}

// Of U x = b, or U' x = b, where b(i) is a number of modulus 1 that enlarges the solution.
void HessenbergSolver::solve_enlarged(idx i, Complex sum, Parts x) const {
  const double size = magnitude(sum);
  finish_entry(i, size > safe_minimum ? (1 + 1 / size) * sum : 1, x);
}
void HessenbergSolver::finish_entry(idx i, Complex right_side, Parts x) const {
  constexpr double large = 0x1p300;
  x.set(i, right_side * row(i, i)(1));
  if (magnitude(x(i)) > large) x.scale(1, n_, 1 / magnitude(x(i)));
}

void HessenbergSolver::find_right(Parts x) const {
  xdlaset('A', n_, parts_, 0, 0, x.columns);
  for (idx i = n_; i >= 1; --i) solve_enlarged(i, -1 * sum_behind(i, x), x);
}

Complex HessenbergSolver::sum_behind(idx i, Parts x) const {
  return i < n_ ? product_of(n_ - i, row(i, i + 1), {x.columns.from(i + 1, 1), parts_}) : 0;
}

void HessenbergSolver::solve(Parts x) const {
  for (idx i = 1; i < n_; ++i) {
    if (steps_(i, 3) != 0) interchange(i, x);
    x.set(i + 1, x(i + 1) - Complex(steps_(i, 1), steps_(i, 2)) * x(i));
  }
  for (idx i = n_; i >= 1; --i) finish_entry(i, x(i) - sum_behind(i, x), x);
}

void HessenbergSolver::find_left(Parts x) const {
  xdlaset('A', n_, parts_, 0, 0, x.columns);
  for (idx i = 1; i <= n_; ++i) {
    solve_enlarged(i, x(i), x);
    if (i < n_) add(n_ - i, -1 * x(i), row(i, i + 1), {x.columns.from(i + 1, 1), parts_});
  }
  for (idx i = n_ - 1; i >= 1; --i) {
    x.set(i, x(i) - Complex(steps_(i, 1), steps_(i, 2)) * x(i + 1));
    if (steps_(i, 3) != 0) interchange(i, x);
  }
  if (parts_ == 2) blas::dscal(n_, -1, x.columns.down(1, 2));
}

double HessenbergSolver::error(Eigenvalue value, Parts x) const {
  const double size = length_of(n_, parts_, x.columns);
  double error = 0;
  for (idx i = 1; i <= n_; ++i) {
    const idx first = max(i - 1, 1);
    const auto product = [&](DMat a, idx k, idx from) {
      return blas::xddot(n_ - from + 1, a.down(from, i), x.columns.down(from, k));
    };
    Complex hx(product(h_, 1, first), parts_ == 2 ? product(h_, 2, first) : 0), tx = x(i);
    if (t_.p)
      hx = value.beta * h_norm_ * hx,
      tx = t_norm_ * Complex(product(t_, 1, i), parts_ == 2 ? product(t_, 2, i) : 0);
    error = dlapy2(error, modulus(hx - value.w * tx) / size);
  }
  return error;
}

}  // namespace lapack::schur
