#include "lapack/kernel/condition/estimate.hpp"

#include <cmath>

#include "lapack/base/machine.hpp"

namespace lapack {
namespace {

constexpr idx most_unit_vectors = 5;  // the first is counted as the second

// The points at which an estimate goes on, named by what x holds there.
enum Holds : idx { MeanOfColumns = 1, FirstGradient, UnitProduct, Gradient, LastProduct };

idx sign(double x) { return x < 0 ? -1 : 1; }

}  // namespace

void dlacn2(idx n, DArray v, DArray x, Array<idx> isgn, double& est, idx& kase, Array<idx> isave) {
  idx &resume = isave(1), &unit = isave(2), &unit_vectors = isave(3);
  const auto ask = [&](idx request, Holds next) {
    kase = request;
    resume = next;
  };
  const auto try_signs = [&](Holds next) {
    for (idx i = 1; i <= n; ++i) {
      isgn(i) = sign(x(i));
      x(i) = double(isgn(i));
    }
    ask(2, next);
  };
  const auto try_unit_vector = [&] {
    for (idx i = 1; i <= n; ++i) x(i) = i == unit;
    ask(1, UnitProduct);
  };
  // A vector that finds what cancels in all others.
  const auto try_alternating = [&] {
    for (idx i = 1; i <= n; ++i) x(i) = (i % 2 ? 1 : -1) * (double(i - 1) / double(n - 1) + 1);
    ask(1, LastProduct);
  };
  const auto keep = [&](double norm) {
    blas::xdcopy(n, x, v);
    est = norm;
  };

  if (kase == 0) {
    for (idx i = 1; i <= n; ++i) x(i) = 1 / double(n);
    return ask(1, MeanOfColumns);
  }
  switch (resume) {
    case FirstGradient:
      unit = blas::idamax(n, x);
      unit_vectors = 2;
      return try_unit_vector();
    case UnitProduct: {
      const double before = est;
      keep(blas::dasum(n, x));
      bool repeated = true;
      for (idx i = 1; i <= n; ++i) repeated &= isgn(i) == sign(x(i));
      return repeated || est <= before ? try_alternating() : try_signs(Gradient);
    }
    case Gradient: {
      const idx before = unit;
      unit = blas::idamax(n, x);
      if (x(before) == std::abs(x(unit)) || unit_vectors >= most_unit_vectors) return try_alternating();
      ++unit_vectors;
      return try_unit_vector();
    }
    case LastProduct: {
      const double norm = 2 * (blas::dasum(n, x) / double(3 * n));
      if (norm > est) keep(norm);
      kase = 0;
      return;
    }
    default:
      est = blas::dasum(n, x);
      if (n > 1) return try_signs(FirstGradient);
      blas::xdcopy(n, x, v);
      kase = 0;
  }
}

void dlacon(idx n, DArray v, DArray x, Array<idx> isgn, double& est, idx& kase) {
  thread_local idx state[3];
  dlacn2(n, v, x, isgn, est, kase, state);
}

void drscl(idx n, double a, DVec x) {
  constexpr double small = safe_minimum, big = 1 / small;
  for (double dividend = 1;;) {
    const double smaller_divisor = a * small, smaller_dividend = dividend / big;
    if (std::abs(smaller_divisor) > std::abs(dividend) && !std::isinf(a)) {
      blas::dscal(n, small, x);
      a = smaller_divisor;
    } else if (std::abs(smaller_dividend) > std::abs(a)) {
      blas::dscal(n, big, x);
      dividend = smaller_dividend;
    } else {
      return blas::dscal(n, dividend / a, x);
    }
  }
}

}  // namespace lapack
