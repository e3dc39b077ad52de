#include "lapack/kernel/schur/growth.hpp"

#include <algorithm>
#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/random.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/schur/vectors.hpp"

namespace lapack::schur {
Growth::Growth(idx ilo, idx ihi, CArray left, CArray right, double a_norm, double b_norm)
    : first_(ilo),
      n_(ihi - ilo + 1),
      pencil_(b_norm > 0),
      length_(HessenbergSolver::room(n_, b_norm > 0) + 2 * Rows * ihi + 5 * n_),
      memory_(length_) {
  if (!memory_) return;
  Work rest{memory_.get(), length_};
  rows_ = rest.take(2 * Rows, ihi), vectors_ = rest.take(n_, 4), row_norms_ = rest.take(n_);
  solver_ = {n_, b_norm > 0, a_norm, b_norm, rest};
  idx seed[]{1, 2, 3, 5};
  dlarnv(2, seed, 2 * Rows * ihi, rows_.p);
  for (idx j = ilo; j <= ihi; ++j) {
    const double r = right(j), l = left.p ? left(j) : 1 / r;
    for (idx i = 1; i <= Rows; ++i) rows_(i, j) *= l, rows_(Rows + i, j) *= r;
  }
}

void Growth::multiply_left(CMat reflectors, CArray tau) const {
  double work[Rows];
  xdormqr('R', 'N', Rows, n_, n_, reflectors, tau, rows_.from(1, first_), work, Rows);
}

void Growth::keep(CMat h, CMat t) const {
  solver_.keep(h, t);
  for (idx i = 1; i <= n_; ++i) row_norms_(i) = solver_.norm_of_row(i);
}

void Growth::keep_reduced(CMat a, CArray tau) const {
  double work[2 * Rows];
  xdormqr('R', 'N', 2 * Rows, n_ - 1, n_ - 1, a.from(2, 1), tau, rows_.from(1, first_ + 1), work, 2 * Rows);
  keep(a, {});
}

double Growth::of(Eigenvalue value) {
  const idx parts = value.w.im == 0 ? 1 : 2;
  const Parts x{vectors_, parts}, y{vectors_.from(1, 3), parts};
  solver_.factor(value);
  solver_.find_right(x);
  solver_.find_left(y);
  const auto size_of_product = [&](DMat rows, Parts x) {
    double products[2 * Rows];
    for (idx k = 1; k <= parts; ++k)
      blas::xdgemv(NoTrans, Rows, n_, 1, rows.from(1, first_), x.columns.down(1, k), 0,
                   DVec{products + (k - 1) * Rows});
    return length_of(Rows, parts, {products, Rows}) / std::sqrt(Rows / 3.0);  // the mean square in W is 1/3
  };
  return error(x, y) / (size_of_product(right_rows(), x) * size_of_product(left_rows(), y));
}

// In proportion to eps. QZ takes for zero what is small beside the norms. The QR iteration goes by what
// stands around an entry, so that in a row of small entries the errors are small too.
double Growth::error(Parts x, Parts y) const {
  if (pencil_) return length_of(n_, x.count, x.columns) * length_of(n_, y.count, y.columns);
  double sum = 0, square = 0;  // of the entries of x that meet row i
  for (idx i = n_, next = n_; i >= 1; --i) {
    for (; next >= max(i - 1, 1); --next) {
      const double entry = magnitude(x(next));
      square += entry * entry;
    }
    sum += magnitude(y(i)) * row_norms_(i) * std::sqrt(square);
  }
  return sum;
}

}  // namespace lapack::schur
