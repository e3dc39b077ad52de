// Measures routines of the library through their public names.
//
//   bench [--set NAME] [--threads 1,8] [--letters NT] [--vs ROUTINE] ROUTINE SIZE...
//
// A size is m[xn[xk]]; what is left out equals the one before. With two thread counts the last column is
// the gain over the first; with --vs it is the rate as a share of that routine's at the same size.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "limits.hpp"

extern "C" {
void jorv_serv_set_num_threads(std::int32_t);
void dcopy_(), dswap_(), dscal_(), daxpy_(), drot_(), ddot_(), dnrm2_(), dasum_();
void dgemv_(), dger_(), dgbmv_(), dsymv_(), dsbmv_(), dspmv_(), dtrmv_(), dtrsv_(), dtbmv_(), dtbsv_(),
    dtpmv_(), dtpsv_(), dsyr_(), dsyr2_(), dspr_(), dspr2_();
void dgemm_(), dsymm_(), dsyrk_(), dsyr2k_(), dtrmm_(), dtrsm_();
void dgetrf_(), dgesv_();
}

namespace {

struct Problem {
  std::int32_t m, n, k;
  std::vector<double> a, b, c;  // any operand: at least max(m, n, k) squared, or a vector of m
  std::int32_t ld;
  const char* l;  // letters
  std::vector<std::int32_t> integers;
};

struct Routine {
  const char* letters;
  int matrices;  // operands of two dimensions; with three the arithmetic is the limit
  std::function<double(double m, double n, double k)> flops;
  std::function<Traffic(double m, double n, double k)> traffic;
  std::function<void(Problem&)> call;
  std::function<void(Problem&)> prepare;  // what each call needs anew, off the clock
};

template <class... P>
void by_address(void (*routine)(), P... arguments) {
  reinterpret_cast<void (*)(P...)>(routine)(arguments...);
}

// A matrix of random numbers, so that a factorization interchanges its rows, and a right-hand side.
void random_system(Problem& p) {
  std::uint32_t seed = 1;
  for (double& x : p.b) x = (seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.5;
  std::copy_n(p.b.begin(), p.ld, p.c.begin());
}

const std::int32_t one = 1;
const double alpha = 1.0, beta = 1.0, c = 0.6, s = 0.8;
std::int32_t info;

#define A p.a.data()
#define B p.b.data()
#define C p.c.data()
#define IPIV p.integers.data()
#define OF_SIZE(value) [](double m, double n, double k) { return (void)(m + n + k), value; }
#define ROUTINE(name, letters, matrices, flops, traffic, prepare, ...)  \
  {                                                                     \
    #name, {                                                            \
      letters, matrices, OF_SIZE(flops), OF_SIZE(traffic),              \
          [](Problem& p) { by_address(name##_, __VA_ARGS__); }, prepare \
    }                                                                   \
  }
#define VECTORS(name, flops, traffic, ...) ROUTINE(name, "", 0, flops, traffic, nullptr, __VA_ARGS__)
#define LEVEL2(name, letters, flops, traffic, ...) \
  ROUTINE(name, letters, 1, flops, traffic, nullptr, __VA_ARGS__)
#define LEVEL3(name, letters, flops, ...) ROUTINE(name, letters, 3, flops, Traffic(), nullptr, __VA_ARGS__)
#define FACTORIZATION(name, flops, ...) ROUTINE(name, "", 3, flops, Traffic(), random_system, __VA_ARGS__)

const std::map<std::string, Routine> routines{
    // clang-format off
    VECTORS(dcopy, m, Traffic(m, m), &p.m, A, &one, B, &one),
    VECTORS(dswap, m, Traffic(0, 2 * m), &p.m, A, &one, B, &one),
    VECTORS(dscal, m, Traffic(0, m), &p.m, &c, A, &one),
    VECTORS(daxpy, 2 * m, Traffic(m, m), &p.m, &c, A, &one, B, &one),
    VECTORS(drot, 6 * m, Traffic(0, 2 * m), &p.m, A, &one, B, &one, &c, &s),
    VECTORS(ddot, 2 * m, Traffic(2 * m, 0), &p.m, A, &one, B, &one),
    VECTORS(dnrm2, 2 * m, Traffic(m, 0), &p.m, A, &one),
    VECTORS(dasum, m, Traffic(m, 0), &p.m, A, &one),

    LEVEL2(dgemv, "N", 2 * m * n, Traffic(m * n, 0), p.l, &p.m, &p.n, &alpha, A, &p.ld, B, &one, &beta, C, &one),
    LEVEL2(dger, "", 2 * m * n, Traffic(0, m * n), &p.m, &p.n, &alpha, B, &one, C, &one, A, &p.ld),
    LEVEL2(dgbmv, "N", 2 * m * (2 * k + 1), Traffic(m * (2 * k + 1), 0), p.l, &p.m, &p.m, &p.k, &p.k, &alpha, A, &p.ld, B, &one, &beta, C, &one),
    LEVEL2(dsymv, "U", 2 * m * m, Traffic(m * m / 2, 0), p.l, &p.m, &alpha, A, &p.ld, B, &one, &beta, C, &one),
    LEVEL2(dsbmv, "U", 4 * m * k, Traffic(m * k, 0), p.l, &p.m, &p.k, &alpha, A, &p.ld, B, &one, &beta, C, &one),
    LEVEL2(dspmv, "U", 2 * m * m, Traffic(m * m / 2, 0), p.l, &p.m, &alpha, A, B, &one, &beta, C, &one),
    LEVEL2(dtrmv, "UNN", m * m, Traffic(m * m / 2, 0), p.l, p.l + 1, p.l + 2, &p.m, A, &p.ld, B, &one),
    LEVEL2(dtrsv, "UNN", m * m, Traffic(m * m / 2, 0), p.l, p.l + 1, p.l + 2, &p.m, A, &p.ld, B, &one),
    LEVEL2(dtbmv, "UNN", 2 * m * k, Traffic(m * k, 0), p.l, p.l + 1, p.l + 2, &p.m, &p.k, A, &p.ld, B, &one),
    LEVEL2(dtbsv, "UNN", 2 * m * k, Traffic(m * k, 0), p.l, p.l + 1, p.l + 2, &p.m, &p.k, A, &p.ld, B, &one),
    LEVEL2(dtpmv, "UNN", m * m, Traffic(m * m / 2, 0), p.l, p.l + 1, p.l + 2, &p.m, A, B, &one),
    LEVEL2(dtpsv, "UNU", m * m, Traffic(m * m / 2, 0), p.l, p.l + 1, p.l + 2, &p.m, A, B, &one),
    LEVEL2(dsyr, "U", m * m, Traffic(0, m * m / 2), p.l, &p.m, &alpha, B, &one, A, &p.ld),
    LEVEL2(dsyr2, "U", 2 * m * m, Traffic(0, m * m / 2), p.l, &p.m, &alpha, B, &one, C, &one, A, &p.ld),
    LEVEL2(dspr, "U", m * m, Traffic(0, m * m / 2), p.l, &p.m, &alpha, B, &one, A),
    LEVEL2(dspr2, "U", 2 * m * m, Traffic(0, m * m / 2), p.l, &p.m, &alpha, B, &one, C, &one, A),

    LEVEL3(dgemm, "NN", 2 * m * n * k, p.l, p.l + 1, &p.m, &p.n, &p.k, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld),
    LEVEL3(dsymm, "LU", 2 * m * n * (k == 0 ? n : m), p.l, p.l + 1, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld),
    LEVEL3(dsyrk, "UN", n * n * k, p.l, p.l + 1, &p.n, &p.k, &alpha, A, &p.ld, &beta, C, &p.ld),
    LEVEL3(dsyr2k, "UN", 2 * n * n * k, p.l, p.l + 1, &p.n, &p.k, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld),
    LEVEL3(dtrmm, "LUNN", m * n * (k == 0 ? n : m), p.l, p.l + 1, p.l + 2, p.l + 3, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld),
    LEVEL3(dtrsm, "LUNN", m * n * (k == 0 ? n : m), p.l, p.l + 1, p.l + 2, p.l + 3, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld),

    FACTORIZATION(dgetrf, m == n ? 2 * n * n * n / 3 : m < n ? m * m * (n - m / 3) : n * n * (m - n / 3), &p.m, &p.n, B, &p.ld, IPIV, &info),
    FACTORIZATION(dgesv, 2 * m * m * m / 3 + 2 * m * m, &p.m, &one, B, &p.ld, IPIV, C, &p.ld, &info),
    // clang-format on
};

// A diagonal of 1 and little beside it: repeated solves and products stay in range.
std::vector<double> operand(std::size_t rows, std::size_t columns) {
  std::vector<double> v(rows * columns);
  std::uint32_t seed = 1;
  for (double& x : v) x = ((seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.5) / rows;
  for (std::size_t i = 0; columns > 1 && i < std::min(rows, columns); ++i) v[i * (rows + 1)] = 1;
  return v;
}

double seconds(const Routine& routine, Problem& p, long calls) {
  double start = now(), time = 0;
  for (long i = 0; i < calls; ++i) {
    if (routine.prepare) {
      time += now() - start;
      routine.prepare(p);
      start = now();
    }
    routine.call(p);
  }
  return (time + now() - start) / calls;
}
// How many calls fill about 20 ms.
long calls_for(const Routine& routine, Problem& p) {
  for (long calls = 1;; calls *= 4) {
    const double time = calls * seconds(routine, p, calls);
    if (time > 0.004) return std::max<long>(1, calls * 0.02 / time);
  }
}
double median(std::vector<double> v) {
  std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
  return v[v.size() / 2];
}

[[noreturn]] void usage() {
  std::puts("bench [--set NAME] [--threads 1,8] [--letters NT] [--vs ROUTINE] ROUTINE SIZE...");
  std::exit(2);
}

}  // namespace

int main(int argc, char** argv) {
  const char* sets[] = {"def", "tolv", "brak", "brak3", "avx", "avx2", "avx512_orq"};
  std::string set = "avx2", letters, name, versus;
  std::vector<int> threads{1};
  std::vector<std::string> sizes;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    const auto value = [&] { return ++i < argc ? argv[i] : (usage(), nullptr); };
    if (word == "--set") set = value();
    else if (word == "--letters") letters = value();
    else if (word == "--vs") versus = value();
    else if (word == "--threads") {
      threads.clear();
      for (char* t = value(); *t; t += *t == ',') threads.push_back(std::strtol(t, &t, 10));
    } else if (name.empty()) name = word;
    else sizes.push_back(word);
  }
  const long code = std::find(std::begin(sets), std::end(sets), set) - std::begin(sets);
  if (code == 7 || !routines.count(name) || (!versus.empty() && !routines.count(versus)) || sizes.empty())
    usage();
  setenv("JORV_DEBUG_CPU_TYPE", std::to_string(code).c_str(), 1);
  const Isa isa = code < 4 ? Isa::Sse2 : code == 4 ? Isa::Avx : code == 5 ? Isa::Avx2 : Isa::Avx512;

  const Routine& routine = routines.at(name);
  const bool memory_bound = routine.matrices < 3;
  if (letters.empty()) letters = routine.letters;
  std::printf("%-8s %-5s %-16s %7s %11s %9s %9s\n", name.c_str(), letters.c_str(), "size", "threads",
              memory_bound ? "GB/s" : "GF/s", "of limit", threads.size() > 1 ? "gain" : versus.c_str());
  for (const std::string& size : sizes) {
    int m = 0, n = 0, k = 0;
    const int given = std::sscanf(size.c_str(), "%dx%dx%d", &m, &n, &k);
    if (given < 2) n = m;
    if (given < 3) k = n;
    const bool matrix = routine.matrices > 0;
    const int rows = matrix ? std::max({m, n, k}) : m;
    // A leading dimension beside a power of two keeps the columns out of each other's cache sets.
    const int ld = matrix ? rows + (rows % 64 == 0 ? 8 : 0) : rows;
    Problem p{m, n, k, operand(ld, matrix ? rows : 1), {}, {}, ld, letters.c_str(), {}};
    p.b = routine.matrices == 3 ? p.a : operand(rows, 1);
    p.c = p.b;
    p.integers.resize(rows);
    double first = 0;
    for (int t : threads) {
      jorv_serv_set_num_threads(t);
      const double side =
          letters[0] == 'R' ? 0 : k;  // a triangle or symmetric matrix on the right has order n
      const double flops = routine.flops(m, n, side);
      const Traffic traffic = routine.traffic(m, n, k);
      MemoryLimit memory(isa, t, traffic);
      const Routine& other = routines.at(versus.empty() ? name : versus);
      const auto measured = [&](const Routine& r, const std::string& l, long& calls) {
        p.l = l.c_str();
        if (calls == 0) calls = calls_for(r, p);
        return seconds(r, p, calls);
      };
      // The machine's speed drifts: every round measures all sides of a ratio, and the median counts.
      double best = 1e30;
      std::vector<double> share, against;
      long calls = 0, other_calls = 0;
      for (int round = 0; round < 9; ++round) {
        const double limit = memory_bound ? memory.seconds() : flops / arithmetic_limit(isa, t);
        const double time = measured(routine, letters, calls);
        best = std::min(best, time);
        share.push_back(limit / time);
        if (!versus.empty())
          against.push_back(flops / time * measured(other, other.letters, other_calls) /
                            other.flops(m, n, k));
      }
      const double amount = memory_bound ? 8 * (traffic.read + 2 * traffic.update) : flops;
      std::printf("%-14s %-16s %7d %11.3f %8.1f%%", "", size.c_str(), t, amount / best / 1e9,
                  100 * median(share));
      if (t == threads.front()) first = best;
      else std::printf(" %8.2fx", first / best);
      if (!versus.empty()) std::printf(" %8.1f%%", 100 * median(against));
      std::puts("");
    }
  }
}
