// Level 1 on a team: long vectors are cut into pieces, one a thread.
#include "base/scratch.hpp"
#include "blas/blas.hpp"
#include "blas/thread/pieces.hpp"

namespace blas {
namespace {

// Vector lengths at which a routine takes (more) threads; 0 where a routine has no such limit.
struct Limits {
  idx one, one_ssse3;         // up to here one thread; the same on SSSE3 processors
  idx four, two, each;        // below: four threads; not even two; elements a thread when there are many
  idx large_two, large_four;  // SSSE3 with a large second-level cache: below, two threads; four
  idx small_four, small_16, small_two;  // with a small one: below, four; 16; not even two
};

constexpr Limits axpy{2000, 2500, 15000, 4000, 8500, 2900, 15000, 25000, 35000, 3000};
constexpr Limits copy{2000, 3000, 20000, 2500, 8500, 4000, 10000, 25000, 30000, 0};
constexpr Limits swap{2000, 2500, 15000, 2500, 8500, 4000, 10000, 25000, 30000, 0};
constexpr Limits rot{1000, 2000, 10000, 0, 8500, 0, 15000, 20000, 0, 2500};
constexpr Limits dot{2500, 0, 20000, 0, 8500, 5000, 10000, 15000, 40000, 3000};
constexpr Limits sdot{10000, 0, 60000, 0, 15000, 16000, 40000, 70000, 120000, 12000};

idx threads_for(const Limits& limits, idx n, idx incx, idx incy) {
  const int code = serv::cpu_detect();
  const idx threads = serv::domain_get_max_threads(serv::BlasDomain);
  if (threads <= 1 || incx == 0 || incy == 0) return 1;
  if (code == 2 ? n <= limits.one_ssse3 : code < 3 || !serv::arvon_cpu()) return 1;
  if (!serv::get_dynamic()) return threads;

  if (code >= 3) {
    if (n < limits.four && threads > 4) return 4;
    if (threads == 2) return n < limits.two ? 1 : 2;
    if (threads > 16 && n < limits.each * threads) return max<idx>(16, n / limits.each);
    if (threads >= 9 && threads <= 16 && n < 5000 * threads) return max<idx>(8, n / 5000);
    return threads;
  }
  const int second_level = serv::get_cache_size(2);
  if (second_level < 0 || second_level > 3 << 20) {
    return n < limits.large_two    ? min<idx>(threads, 2)
           : n < limits.large_four ? min<idx>(threads, 4)
                                   : threads;
  }
  if (n < limits.small_four) return threads > 4 ? 4 : threads == 2 && n < limits.small_two ? 1 : threads;
  return threads > 16 && n < limits.small_16 ? 16 : threads;
}

template <class X, class Y, class Body>
void split(const Limits& limits, idx n, Vec<X> x, Vec<Y> y, Body body) {
  const idx threads = n <= limits.one ? 1 : threads_for(limits, n, x.inc, y.inc);
  if (threads <= 1) return body(n, x, y);
  parallel(threads, [&](Team team) {
    const Span s = share(n, team, 8);
    if (s.n > 0) body(s.n, piece(x, n, s), piece(y, n, s));
  });
}

template <class T, class Kernel>
double split_dot(const Limits& limits, idx n, Vec<T> x, Vec<T> y, Kernel kernel) {
  const idx threads = n <= limits.one ? 1 : threads_for(limits, n, x.inc, y.inc);
  if (threads <= 1) return kernel(n, x, y);
  double few[128];
  const Scratch<double> many(threads > 128 ? threads : 0);
  double* const partial = threads > 128 ? many.get() : few;
  if (serv::check_ptr(partial, "dot")) return kernel(n, x, y);
  idx size = 1;
  parallel(threads, [&](Team team) {
    if (team.rank == 0) size = team.size;
    const Span s = share(n, team, 8);
    partial[team.rank] = kernel(s.n, piece(x, n, s), piece(y, n, s));
  });
  return size == 1 ? partial[0] : combine(partial, size, 1, 0);
}

}  // namespace

double ddot(idx n, CVec x, CVec y) { return split_dot(dot, n, x, y, xddot); }
double dsdot(idx n, Vec<const float> x, Vec<const float> y) { return split_dot(sdot, n, x, y, xdsdot); }
void daxpy(idx n, double alpha, CVec x, DVec y) {
  split(axpy, n, x, y, [=](idx k, CVec xs, DVec ys) { xdaxpy(k, alpha, xs, ys); });
}
void dcopy(idx n, CVec x, DVec y) { split(copy, n, x, y, xdcopy); }
void dswap(idx n, DVec x, DVec y) { split(swap, n, x, y, xdswap); }
void drot(idx n, DVec x, DVec y, double c, double s) {
  split(rot, n, x, y, [=](idx k, DVec xs, DVec ys) { xdrot(k, xs, ys, c, s); });
}

}  // namespace blas
