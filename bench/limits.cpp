/*
 * Finds upper bounds by timing: multiply-adds on registers give flops a second, and passes over
 * memory give the seconds for some traffic. Macros stamp out one loop per instruction set, of
 * picks among them by Isa, and timed runs the choice on a team of threads. The loops may use
 * instructions that the processor lacks, so runs_here has to confirm an Isa before a loop for it
 * is called.
 */
#include "limits.hpp"

#include <omp.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <random>

#include "serv/sets.hpp"

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

namespace {

constexpr long rounds = 20'000;  // some 30 microseconds
// With x and y, twelve sums take 14 of the 16 vector registers of SSE and AVX, which leaves room
// for a separate product.
constexpr int sums = 12;         // hide the latency of two units and leave registers for the factors

// The empty asm makes every step a multiplication of its own.
#define MULTIPLY_ADD_LOOP(name, isa, width, constraint, step)                              \
  __attribute__((target(isa))) double name() {                                             \
    typedef double V __attribute__((vector_size(8 * width)));                              \
    V s[sums]{}, x = V{} + 1e-9, y = V{} + 1e-9;                                           \
    for (long i = 0; i < rounds; ++i) _Pragma("clang loop unroll(full)") for (V & v : s) { \
        v = step;                                                                          \
        asm volatile("" : "+" constraint(v), "+" constraint(x));                           \
      }                                                                                    \
    double sum = 0;                                                                        \
    for (V & v : s) sum += v[0];                                                           \
    return sum;                                                                            \
  }
// The first two sets have no fused instruction, so their step is a multiplication and an addition;
// either way it counts as 2 flops per element. The factors of 1e-9 add 1e-18 a round, which makes
// 2e-14 after 20,000 rounds, so the sums come near neither overflow nor the slow subnormal range.
MULTIPLY_ADD_LOOP(sse2_loop, "sse2", 2, "x", v + x * y)
MULTIPLY_ADD_LOOP(avx_loop, "avx", 4, "x", v + x * y)
MULTIPLY_ADD_LOOP(avx2_loop, "avx2,fma", 4, "x", __builtin_elementwise_fma(x, y, v))
MULTIPLY_ADD_LOOP(avx512_loop, "avx512f", 8, "v", __builtin_elementwise_fma(x, y, v))

// Reads n doubles and updates m others, side by side as far as both go.
#define TRAFFIC_LOOP(name, isa, width)                                                                       \
  __attribute__((target(isa))) double name(const double* a, std::size_t n, double* b, std::size_t m) {       \
    typedef double V __attribute__((vector_size(8 * width), aligned(8)));                                    \
    V s[8]{};                                                                                                \
    std::size_t i = 0;                                                                                       \
    for (; i + 4 * width <= m; i += 4 * width)                                                               \
      _Pragma("clang loop unroll(full)") for (int v = 0; v < 4; ++v) {                                       \
        V& updated = *(V*)(b + i + v * width);                                                               \
        updated = (i + 4 * width <= n ? *(const V*)(a + i + v * width) : V{}) - updated;                     \
      }                                                                                                      \
    for (; i + 8 * width <= n; i += 8 * width)                                                               \
      _Pragma("clang loop unroll(full)") for (int v = 0; v < 8; ++v) s[v] += *(const V*)(a + i + v * width); \
    double sum = 0;                                                                                          \
    for (V & v : s) sum += v[0];                                                                             \
    return sum;                                                                                              \
  }
TRAFFIC_LOOP(sse2_traffic, "sse2", 2)
TRAFFIC_LOOP(avx_traffic, "avx", 4)
TRAFFIC_LOOP(avx512_traffic, "avx512f", 8)

#define TRIPLE_LOOP(name, isa, step)                                                         \
  __attribute__((target(isa))) void name(long m, long n, long k, const double* __restrict a, \
                                         const double* __restrict b, double* __restrict c) { \
    for (long j = 0; j < n; ++j)                                                             \
      for (long l = 0; l < k; ++l)                                                           \
        for (long i = 0; i < m; ++i) {                                                       \
          const double x = a[i + l * m], y = b[l + j * k], v = c[i + j * m];                 \
          c[i + j * m] = step;                                                               \
        }                                                                                    \
  }
TRIPLE_LOOP(sse2_product, "sse2", v + x * y)
TRIPLE_LOOP(avx_product, "avx", v + x * y)
TRIPLE_LOOP(avx2_product, "avx2,fma", __builtin_fma(x, y, v))
TRIPLE_LOOP(avx512_product, "avx512f", __builtin_fma(x, y, v))

template <class T>
T of(Isa isa, T sse2, T avx, T avx2, T avx512) {
  return isa == Isa::Sse2 ? sse2 : isa == Isa::Avx ? avx : isa == Isa::Avx2 ? avx2 : avx512;
}

// Storing results in a volatile keeps the compiler from dropping the loops that produce them.
volatile double sink;

// Seconds until the last thread is through; every thread runs work(rank).
template <class F>
double timed(int threads, F work) {
  // Only rank 0 sets start, and the others add their 0 to it, so the sum is its reading; end
  // becomes the latest one. A start at 5.0 with ends at 5.3 and 5.4 gives 0.4.
  double start = 0, end = 0;
#pragma omp parallel num_threads(threads) reduction(max : end) reduction(+ : start)
  {
    const int rank = omp_get_thread_num();
#pragma omp barrier
    // The barrier comes first, so that the time to wake the team is not counted.
    if (rank == 0) start = now();
    sink = work(rank);
    end = now();
  }
  return end - start;
}

}  // namespace

// Depends on the order of the codes: from Avx on they must follow that of Isa, with Brak3 directly
// before Avx, so that Avx gives 1.
Isa isa_of_set(int code) { return code < Code::Avx ? Isa::Sse2 : Isa(code - Code::Brak3); }

// Avx2 asks for FMA as well, because the loops for it are compiled with both and would otherwise
// stop on an illegal instruction.
bool runs_here(Isa isa) {
  return of<bool>(isa, true, __builtin_cpu_supports("avx"),
                  __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma"),
                  __builtin_cpu_supports("avx512f"));
}

double arithmetic_limit(Isa isa, int threads) {
  const auto loop = of(isa, sse2_loop, avx_loop, avx2_loop, avx512_loop);
  const int loops = 200 * threads;
  // Threads draw loops from this counter until it reaches the total. Each thread overshoots by one
  // draw at the end, which runs no loop and so leaves the flops right.
  std::atomic<int> taken = 0;
  // One AVX2 loop makes 2 * 12 * 4 * 20,000 = 1,920,000 flops. Starting with 2.0 keeps the whole
  // product in double, where int would overflow.
  return 2.0 * sums * of(isa, 2, 4, 4, 8) * rounds * loops / timed(threads, [&](int) {
           double sum = 0;
           while (taken++ < loops) sum += loop();
           return sum;
         });
}

// Sizes are in lines of 8 doubles: 1000 doubles give 125 lines and one spare. The spare keeps the
// vectors from being empty, so that seconds can index them without any traffic; it is subtracted
// again there.
MemoryLimit::MemoryLimit(Isa isa, Traffic traffic)
    : isa_(isa), read_(traffic.read / 8 + 1), update_(traffic.update / 8 + 1) {
  // Numbers like a routine's own: some memory systems move lines of zeros a quarter faster.
  std::minstd_rand random;
  // The generator never returns 0, so the quotients are finite.
  for (std::vector<Line>* lines : {&read_, &update_})
    for (Line& line : *lines)
      for (double& x : line.values) x = 1.0 / random();
}

double MemoryLimit::seconds(int threads) {
  const auto loop = of(isa_, sse2_traffic, avx_traffic, avx_traffic, avx512_traffic);
  const std::size_t n = (read_.size() - 1) / threads, m = (update_.size() - 1) / threads;  // lines
  // Short passes are repeated to be measurable: n + m = 990 lines give 1000 passes. The 10 avoids
  // a division by zero and caps the count at 100,000.
  const long repeat = std::max<long>(1, 1'000'000 / (n + m + 10));
  // Ranks work on separate stretches of n and m lines. An update replaces u by a - u, and a second
  // one brings u back, so the numbers stay in range however many passes there are.
  const auto work = [&](int rank) {
    double sum = 0;
    for (long r = 0; r < repeat; ++r)
      sum += loop(read_[rank * n].values, 8 * n, update_[rank * m].values, 8 * m);
    return sum;
  };
  return timed(threads, work) / repeat;
}

// The matrices are packed, with leading dimensions m, k and m, and c must not overlap a or b,
// which the loops declare as __restrict.
void triple_loop(Isa isa, long m, long n, long k, const double* a, const double* b, double* c) {
  of(isa, sse2_product, avx_product, avx2_product, avx512_product)(m, n, k, a, b, c);
}
