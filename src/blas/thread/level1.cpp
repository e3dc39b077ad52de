// How many parts a vector is worth. In a reproducibility mode that is promised.
#include "blas/blas.hpp"
#include "blas/thread/settings.hpp"
#include "blas/thread/splitters.hpp"

namespace blas {
namespace {

// Vector lengths at which a routine takes (more) parts; 0 where a routine has no such limit.
struct Limits {
  idx one, one_ssse3;         // up to here one thread; the same on SSSE3 processors
  idx four, two, each;        // below: four parts; not even two; elements a part when there are many
  idx large_two, large_four;  // SSSE3 with a large second-level cache: below, two parts; four
  idx small_four, small_16, small_two;  // with a small one: below, four; 16; not even two
};

constexpr Limits axpy{2000, 2500, 15000, 4000, 8500, 2900, 15000, 25000, 35000, 3000};
constexpr Limits copy{2000, 3000, 20000, 2500, 8500, 4000, 10000, 25000, 30000, 0};
constexpr Limits swap{2000, 2500, 15000, 2500, 8500, 4000, 10000, 25000, 30000, 0};
constexpr Limits rot{1000, 2000, 10000, 0, 8500, 0, 15000, 20000, 0, 2500};
constexpr Limits dot{2500, 0, 20000, 0, 8500, 5000, 10000, 15000, 40000, 3000};
constexpr Limits sdot{10000, 0, 60000, 0, 15000, 16000, 40000, 70000, 120000, 12000};

idx ssse3_parts(const Limits& limits, idx n, idx parts) {
  const int second_level = serv::get_cache_size(2);
  if (second_level < 0 || second_level > 3 << 20)
    return n < limits.large_two ? 2 : n < limits.large_four ? min<idx>(parts, 4) : parts;
  if (n < limits.small_four) return parts == 2 && n < limits.small_two ? 1 : min<idx>(parts, 4);
  return n < limits.small_16 ? min<idx>(parts, 16) : parts;
}

idx parts_for_long(const Limits& limits, idx n, idx incx, idx incy) {
  const int code = serv::cpu_detect();
  const idx parts = threads_for(multiplications(n, at_once(incx) + at_once(incy)));
  if (parts <= 1 || incx == 0 || incy == 0) return 1;
  if (code == Code::Brak ? n <= limits.one_ssse3 : code < Code::Brak3 || !serv::arvon_cpu()) return 1;
  if (!serv::get_dynamic()) return parts;
  if (code == Code::Brak) return ssse3_parts(limits, n, parts);
  if (n < limits.four && parts > 4) return 4;
  if (parts == 2) return n < limits.two ? 1 : 2;
  if (parts > 16) return min(parts, max<idx>(16, n / limits.each));
  return min(parts, max<idx>(8, n / 5000));
}

// Short vectors go straight to their kernel.
template <const Limits& limits, class Kernel, class Splitter, class... A>
INLINE auto drive(Kernel kernel, Splitter splitter, idx incx, idx incy, idx n, A... arguments) {
  if (n > limits.one) [[unlikely]]
    if (const idx parts = parts_for_long(limits, n, incx, incy); parts > 1)
      return splitter(parts, n, arguments...);
  return kernel(n, arguments...);
}
// As a call in a row, where others would have helpers.
template <class Kernel>
double alone_in_row(Kernel kernel, idx n, CVec x) {
  if (n <= dot.one || parts_for_long(dot, n, x.inc, x.inc) <= 1) return kernel(n, x);
  double sum;
  Helpers::once(1, pass_over_vectors(n, x.inc, x.inc), [&](Team) { sum = kernel(n, x); });
  return sum;
}

}  // namespace

double ddot(idx n, CVec x, CVec y) { return drive<dot>(xddot, ddot_omp, x.inc, y.inc, n, x, y); }
double dsdot(idx n, Vec<const float> x, Vec<const float> y) {
  return drive<sdot>(xdsdot, dsdot_omp, x.inc, y.inc, n, x, y);
}
void daxpy(idx n, double alpha, CVec x, DVec y) {
  drive<axpy>(xdaxpy, daxpy_omp, x.inc, y.inc, n, alpha, x, y);
}
// In the parts of daxpy, so that each thread has its own in its cache.
void shared_dscal(idx n, double alpha, DVec x) { drive<axpy>(dscal, dscal_omp, x.inc, x.inc, n, alpha, x); }
double dnrm2_in_row(idx n, CVec x) { return alone_in_row(dnrm2, n, x); }
double dasum_in_row(idx n, CVec x) { return alone_in_row(dasum, n, x); }
void dcopy(idx n, CVec x, DVec y) { drive<copy>(xdcopy, dcopy_omp, x.inc, y.inc, n, x, y); }
void dswap(idx n, DVec x, DVec y) { drive<swap>(xdswap, dswap_omp, x.inc, y.inc, n, x, y); }
void drot(idx n, DVec x, DVec y, double c, double s) {
  drive<rot>(xdrot, drot_omp, x.inc, y.inc, n, x, y, c, s);
}

}  // namespace blas
