// Level 1 on a team. In a reproducibility mode the cuts are promised, and the order in which partial results
// meet.
#include "blas/thread/splitters.hpp"

#include "blas/blas.hpp"
#include "blas/thread/settings.hpp"
#include "serv/scratch.hpp"

namespace blas {
namespace {

template <class X, class Y, class Kernel>
void by_parts(idx parts, idx n, Vec<X> x, Vec<Y> y, Kernel kernel) {
  parallel(parts, pass_over_vectors(n, x.inc, y.inc), [=](Team team) {
    const Span s = share(n, team, line);
    if (s.n > 0) kernel(s.n, part_of(x, n, s), part_of(y, n, s));
  });
}

template <class T, class Kernel>
double sum_of_parts(idx parts, idx n, Vec<T> x, Vec<T> y, Kernel kernel) {
  const auto sum_in = [&](double* partial) {
    const idx size = parallel(parts, pass_over_vectors(n, x.inc, y.inc), [=](Team team) {
      const Span s = share(n, team, line);
      partial[team.rank] = kernel(s.n, part_of(x, n, s), part_of(y, n, s));
    });
    return size == 1 ? partial[0] : combine(0, size, {partial});
  };
  if (double few[128]; parts <= 128) return sum_in(few);
  const Scratch<double> many(parts, 64);
  return serv::check_ptr(many.get(), "dot") ? kernel(n, x, y) : sum_in(many.get());
}

}  // namespace

double combine(double value, idx count, CVec partial) {
  double sums[16]{};
  idx t = 1;
  for (; t + 15 <= count; t += 16)
    for (int j = 0; j < 16; ++j) sums[j] += partial(t + j);
  const auto every_other = [](const double* s) {
    return ((s[0] + s[2]) + (s[4] + s[6])) + ((s[8] + s[10]) + (s[12] + s[14]));
  };
  double a = every_other(sums), b = every_other(sums + 1);
  for (; t < count; t += 2) a += partial(t), b += partial(t + 1);
  if (t == count) value += partial(t);
  return value + (a + b);
}

double ddot_omp(idx parts, idx n, CVec x, CVec y) { return sum_of_parts(parts, n, x, y, xddot); }
double dsdot_omp(idx parts, idx n, Vec<const float> x, Vec<const float> y) {
  return sum_of_parts(parts, n, x, y, xdsdot);
}
void daxpy_omp(idx parts, idx n, double alpha, CVec x, DVec y) {
  by_parts(parts, n, x, y, [=](idx k, CVec xs, DVec ys) { xdaxpy(k, alpha, xs, ys); });
}
void dscal_omp(idx parts, idx n, double alpha, DVec x) {
  by_parts(parts, n, x, x, [=](idx k, DVec own, DVec) { dscal(k, alpha, own); });
}
void dcopy_omp(idx parts, idx n, CVec x, DVec y) { by_parts(parts, n, x, y, xdcopy); }
void dswap_omp(idx parts, idx n, DVec x, DVec y) { by_parts(parts, n, x, y, xdswap); }
void drot_omp(idx parts, idx n, DVec x, DVec y, double c, double s) {
  by_parts(parts, n, x, y, [=](idx k, DVec xs, DVec ys) { xdrot(k, xs, ys, c, s); });
}

}  // namespace blas
