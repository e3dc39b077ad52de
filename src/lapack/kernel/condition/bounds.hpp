// The error bounds and the refinement, for matrices of every kind.
#pragma once

#include <cmath>

#include "lapack/base/machine.hpp"
#include "lapack/kernel/condition/estimate.hpp"
#include "lapack/kernel/triangular/storage.hpp"
#include "lapack_ps/norms.hpp"

namespace lapack {

// w := w + |op(A)| |x| for the part of A that stands in one column.
inline void add_magnitudes(Op op, idx j, const Column& column, CArray x, DArray w) {
  if (op == NoTrans) ps::add_magnitudes(column.n, std::abs(x(j)), column.p, w.from(column.row));
  else w(j) += ps::dot_magnitudes(column.n, column.p, x.from(column.row));
}

// A system op(A) X = B tells its order n and op, and
//   nonzeros                 one more than the entries of a row
//   residual(b, x, r)        r := b - op(A) x
//   magnitudes(x, w)         w := w + |op(A)| |x|
//   solve(op, r)             r := inv(op(A)) r
// X is improved unless it is constant.
template <class System, class T>
void bound_errors(const System& system, idx nrhs, CMat b, Mat<T> x, DArray ferr, DArray berr, DArray work,
                  Array<idx> iwork) {
  const idx n = system.n;
  const DArray w = work, r = work.from(n + 1), v = work.from(2 * n + 1);
  constexpr double eps = dlamch('E');
  const double nonzeros = double(system.nonzeros), tiny = nonzeros * dlamch('S');
  const auto is_tiny = [&](double magnitude) { return !(magnitude > tiny / eps); };
  // A NaN lasts here only if it comes last. It reaches ferr all the same, through the weights.
  const auto largest = [&](auto entry) {
    double most = 0;
    for (idx i = 1; i <= n; ++i)
      if (const double next = entry(i); !(most > next)) most = next;
    return most;
  };

  const auto backward_error = [&](const double* column, const double* solution) {
    system.residual(column, solution, r);
    for (idx i = 1; i <= n; ++i) w(i) = std::abs(column[i - 1]);
    system.magnitudes(solution, w);
    return largest([&](idx i) {
      return is_tiny(w(i)) ? (std::abs(r(i)) + tiny) / (w(i) + tiny) : std::abs(r(i)) / w(i);
    });
  };
  // |inv(op(A)) diag(w)| in the norm of row sums, w being the residual and the rounding errors in it.
  const auto forward_error = [&] {
    for (idx i = 1; i <= n; ++i) w(i) = std::abs(r(i)) + nonzeros * eps * w(i) + (is_tiny(w(i)) ? tiny : 0);
    const auto weigh = [&] {
      for (idx i = 1; i <= n; ++i) r(i) *= w(i);
    };
    return estimate_norm(n, v, r, iwork, [&](Op op) {
      if (op == Trans) weigh();
      system.solve(op == Trans ? system.op : other(system.op), r);
      if (op == NoTrans) weigh();
      return true;
    });
  };

  for (idx j = 1; j <= nrhs; ++j) {
    ferr(j) = berr(j) = 0;
    if (n == 0) continue;
    berr(j) = backward_error(&b(1, j), &x(1, j));
    if constexpr (!std::is_const_v<T>) {
      double before = 3;
      for (int step = 1; step <= 5 && berr(j) > eps && 2 * berr(j) <= before; ++step) {
        system.solve(system.op, r);
        blas::xdaxpy(n, 1, r, x.down(1, j));
        before = berr(j);
        berr(j) = backward_error(&b(1, j), &x(1, j));
      }
    }
    ferr(j) = forward_error();
    if (const double size = largest([&](idx i) { return std::abs(x(i, j)); }); size != 0) ferr(j) /= size;
  }
}

}  // namespace lapack
