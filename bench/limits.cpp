#include "limits.hpp"

#include <omp.h>

#include <algorithm>
#include <chrono>

double now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

namespace {

constexpr long rounds = 1'000'000;

constexpr int sums = 12;  // hide the latency of two units and leave registers for the factors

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
        updated = 0.5 * updated + (i + 4 * width <= n ? *(const V*)(a + i + v * width) : V{});               \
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

volatile double sink;

// Seconds until the last thread is through; every thread runs work(rank).
template <class F>
double timed(int threads, F work) {
  double start = 0, end = 0;
#pragma omp parallel num_threads(threads) reduction(max : end) reduction(+ : start)
  {
    const int rank = omp_get_thread_num();
#pragma omp barrier
    if (rank == 0) start = now();
    sink = work(rank);
    end = now();
  }
  return end - start;
}

}  // namespace

double arithmetic_limit(Isa isa, int threads) {
  const auto loop = isa == Isa::Sse2   ? sse2_loop
                    : isa == Isa::Avx  ? avx_loop
                    : isa == Isa::Avx2 ? avx2_loop
                                       : avx512_loop;
  const int width = isa == Isa::Sse2 ? 2 : isa == Isa::Avx512 ? 8 : 4;
  return 2.0 * sums * width * rounds * threads / timed(threads, [=](int) { return loop(); });
}

MemoryLimit::MemoryLimit(Isa isa, int threads, Traffic traffic)
    : isa_(isa),
      threads_(threads),
      n_(traffic.read / threads),
      m_(traffic.update / threads),
      read_(n_ * threads + 1),
      update_(m_ * threads + 1) {}

double MemoryLimit::seconds() {
  const auto loop = isa_ == Isa::Sse2 ? sse2_traffic : isa_ == Isa::Avx512 ? avx512_traffic : avx_traffic;
  const long repeat = std::max<long>(1, 2'000'000 / (n_ + m_ + 1));
  return timed(threads_,
               [&](int rank) {
                 double sum = 0;
                 for (long r = 0; r < repeat; ++r)
                   sum += loop(read_.data() + rank * n_, n_, update_.data() + rank * m_, m_);
                 return sum;
               }) /
         repeat;
}
