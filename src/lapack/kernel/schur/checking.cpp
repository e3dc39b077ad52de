#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/lu/factorization.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/schur/mending.hpp"

namespace lapack::schur {
namespace {

// |inv(M)|, from the factors of M.
double norm_of_inverse(idx n, CMat factors, Array<const idx> pivots, DArray x) {
  std::fill_n(x.p, n, 1 / std::sqrt(double(n)));
  double norm = 0;
  for (const char op : {'N', 'T', 'N'}) {
    dgetrs(op, n, 1, factors, pivots, {x.p, n});
    norm = blas::dnrm2(n, x);
    blas::dscal(n, 1 / norm, x);
  }
  return norm;
}

// The logarithm of |product of all alpha - mu beta|, which is the determinant of the balanced A - mu B.
double logarithm_of_product(const Unscaled& pencil, Values values, double mu) {
  const auto [job, ilo, ihi, left, right] = pencil.balancing;
  double sum = 0;
  for (idx i = 1; i <= pencil.n; ++i) {
    const double beta = values.beta.p ? values.beta(i) : 1;
    sum += std::log(max(dlapy2(values.re(i) - mu * beta, values.im(i)), safe_minimum));
  }
  for (idx i = ilo; i <= ihi && left.p; ++i) sum -= std::log(left(i)) + std::log(right(i));
  return sum;
}

}  // namespace

// One factorization of A - mu B tells about all eigenvalues at once. Its determinant is the product of all
// alpha - mu beta, and rounding errors of A and B change that in proportion by no more than
//
//     n eps (|A| + |mu| |B|) |inv(A - mu B)|
//
// Those that scaling has spoiled differ by far more for 97 % of matrices with one of two mu. If a matrix
// shows next to nothing with the first, the second is spared.
Info check(const Unscaled& pencil, Values values) {
  if (!pencil) return 0;
  const idx n = pencil.n;
  const Scratch<double> memory(n * (n + 1));
  const Scratch<idx> pivots(n);
  if (!pencil.a.p || !memory || !pivots) return no_memory;
  const DMat m{memory.get(), n};
  const bool matrix = !pencil.b.p;
  const double b_norm = matrix ? std::sqrt(double(n)) : pencil.b_norm;
  // Solving without scaling loses small eigenvalues. The factors of a pencil often magnify errors a little
  // where these are right, those of a matrix never did.
  const double most = matrix ? 2 * good_error : 10 * most_error;
  for (const double part : {matrix ? 0.1 : 1, -0.1}) {
    const double mu = part * pencil.a_norm / b_norm;
    for (idx j = 1; j <= n; ++j) {
      blas::xdcopy(n, pencil.a.down(1, j), m.down(1, j));
      if (matrix) m(j, j) -= mu;
      else blas::xdaxpy(n, -mu, pencil.b.down(1, j), m.down(1, j));
    }
    LuFactorization lu{n, n, m, pivots.get()};  // unlike dgetrf it makes no reports
    lu.factor({0, n}, {});
    if (lu.zero > 0) continue;
    double difference = logarithm_of_product(pencil, values, mu);
    for (idx i = 1; i <= n; ++i) difference -= std::log(std::fabs(m(i, i)));
    const double unit = double(n) * eps * (1 + std::fabs(part)) * pencil.a_norm *
                        norm_of_inverse(n, m, pivots.get(), &m(1, n + 1));
    if (most * unit >= 1) continue;  // mu is too close to an eigenvalue
    if (std::fabs(difference) > most * unit) return spoiled;
    if (matrix && std::fabs(difference) < 0.2 * unit) break;
  }
  return 0;
}

}  // namespace lapack::schur
