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
void jorv_serv_set_dynamic(std::int32_t);
#define DECLARE(name) void name##_(const void*, ...);
DECLARE(dcopy)
DECLARE(dswap) DECLARE(daxpy) DECLARE(dscal) DECLARE(drot) DECLARE(dgemv) DECLARE(dgbmv) DECLARE(dsymv)
    DECLARE(dsbmv) DECLARE(dspmv) DECLARE(dtrmv) DECLARE(dtbmv) DECLARE(dtpmv) DECLARE(dtrsv) DECLARE(dtbsv)
        DECLARE(dtpsv) DECLARE(dger) DECLARE(dsyr) DECLARE(dsyr2) DECLARE(dspr) DECLARE(dspr2) DECLARE(dgemm)
            DECLARE(dsymm) DECLARE(dsyrk) DECLARE(dsyr2k) DECLARE(dtrmm)
                DECLARE(dtrsm) double ddot_(const void*, ...),
    dnrm2_(const void*, ...), dasum_(const void*, ...);
}

namespace {

struct Problem {
  std::int32_t m, n, k;
  std::vector<double> a, b, c;  // any operand: at least max(m, n, k) squared, or a vector of m
  std::int32_t ld;
  const char* l;  // letters
};

struct Routine {
  const char* letters;
  std::function<double(double m, double n, double k)> flops;
  std::function<Traffic(double m, double n, double k)> traffic;  // none: bound by arithmetic
  std::function<void(Problem&)> call;
  int matrices;  // operands of two dimensions
};

const std::int32_t one = 1;
const double alpha = 1.0, beta = 1.0, c = 0.6, s = 0.8;

#define CALL [](Problem & p)
#define A p.a.data()
#define B p.b.data()
#define C p.c.data()
#define FLOPS(f) [](double m, double n, double k) { return (void)(m + n + k), f; }
#define TRAFFIC(read, update) \
  [](double m, double n, double k) { return (void)(m + n + k), Traffic{read, update}; }

const std::map<std::string, Routine> routines{
    {"dcopy", {"", FLOPS(m), TRAFFIC(m, m), CALL{dcopy_(&p.m, A, &one, B, &one);
}  // namespace
, 0
}
}
, {"dswap", {"", FLOPS(m), TRAFFIC(0, 2 * m), CALL{dswap_(&p.m, A, &one, B, &one);
}
, 0
}
}
, {"dscal", {"", FLOPS(m), TRAFFIC(0, m), CALL{dscal_(&p.m, &c, A, &one);
}
, 0
}
}
, {"daxpy", {"", FLOPS(2 * m), TRAFFIC(m, m), CALL{daxpy_(&p.m, &c, A, &one, B, &one);
}
, 0
}
}
, {"drot", {"", FLOPS(6 * m), TRAFFIC(0, 2 * m), CALL{drot_(&p.m, A, &one, B, &one, &c, &s);
}
, 0
}
}
, {"ddot", {"", FLOPS(2 * m), TRAFFIC(2 * m, 0), CALL{ddot_(&p.m, A, &one, B, &one);
}
, 0
}
}
, {"dnrm2", {"", FLOPS(2 * m), TRAFFIC(m, 0), CALL{dnrm2_(&p.m, A, &one);
}
, 0
}
}
, {"dasum", {"", FLOPS(m), TRAFFIC(m, 0), CALL{dasum_(&p.m, A, &one);
}
, 0
}
}
,

    {"dgemv", {"N", FLOPS(2 * m * n), TRAFFIC(m* n, 0),
               CALL{dgemv_(p.l, &p.m, &p.n, &alpha, A, &p.ld, B, &one, &beta, C, &one);
}
, 1
}
}
, {"dger",
   {"", FLOPS(2 * m * n), TRAFFIC(0, m* n), CALL{dger_(&p.m, &p.n, &alpha, B, &one, C, &one, A, &p.ld);
}
, 1
}
}
, {"dgbmv", {"N", FLOPS(2 * m * (2 * k + 1)), TRAFFIC(m * (2 * k + 1), 0),
             CALL{dgbmv_(p.l, &p.m, &p.m, &p.k, &p.k, &alpha, A, &p.ld, B, &one, &beta, C, &one);
}
, 1
}
}
, {"dsymv", {"U", FLOPS(2 * m * m), TRAFFIC(m* m / 2, 0),
             CALL{dsymv_(p.l, &p.m, &alpha, A, &p.ld, B, &one, &beta, C, &one);
}
, 1
}
}
, {"dsbmv", {"U", FLOPS(4 * m * k), TRAFFIC(m* k, 0),
             CALL{dsbmv_(p.l, &p.m, &p.k, &alpha, A, &p.ld, B, &one, &beta, C, &one);
}
, 1
}
}
, {"dspmv",
   {"U", FLOPS(2 * m * m), TRAFFIC(m* m / 2, 0), CALL{dspmv_(p.l, &p.m, &alpha, A, B, &one, &beta, C, &one);
}
, 1
}
}
, {"dtrmv",
   {"UNN", FLOPS(m* m), TRAFFIC(m* m / 2, 0), CALL{dtrmv_(p.l, p.l + 1, p.l + 2, &p.m, A, &p.ld, B, &one);
}
, 1
}
}
, {"dtrsv",
   {"UNN", FLOPS(m* m), TRAFFIC(m* m / 2, 0), CALL{dtrsv_(p.l, p.l + 1, p.l + 2, &p.m, A, &p.ld, B, &one);
}
, 1
}
}
, {"dtbmv", {"UNN", FLOPS(2 * m * k), TRAFFIC(m* k, 0),
             CALL{dtbmv_(p.l, p.l + 1, p.l + 2, &p.m, &p.k, A, &p.ld, B, &one);
}
, 1
}
}
, {"dtbsv", {"UNN", FLOPS(2 * m * k), TRAFFIC(m* k, 0),
             CALL{dtbsv_(p.l, p.l + 1, p.l + 2, &p.m, &p.k, A, &p.ld, B, &one);
}
, 1
}
}
, {"dtpmv", {"UNN", FLOPS(m* m), TRAFFIC(m* m / 2, 0), CALL{dtpmv_(p.l, p.l + 1, p.l + 2, &p.m, A, B, &one);
}
, 1
}
}
, {"dtpsv", {"UNU", FLOPS(m* m), TRAFFIC(m* m / 2, 0), CALL{dtpsv_(p.l, p.l + 1, p.l + 2, &p.m, A, B, &one);
}
, 1
}
}
, {"dsyr", {"U", FLOPS(m* m), TRAFFIC(0, m* m / 2), CALL{dsyr_(p.l, &p.m, &alpha, B, &one, A, &p.ld);
}
, 1
}
}
, {"dsyr2",
   {"U", FLOPS(2 * m * m), TRAFFIC(0, m* m / 2), CALL{dsyr2_(p.l, &p.m, &alpha, B, &one, C, &one, A, &p.ld);
}
, 1
}
}
, {"dspr", {"U", FLOPS(m* m), TRAFFIC(0, m* m / 2), CALL{dspr_(p.l, &p.m, &alpha, B, &one, A);
}
, 1
}
}
, {"dspr2", {"U", FLOPS(2 * m * m), TRAFFIC(0, m* m / 2), CALL{dspr2_(p.l, &p.m, &alpha, B, &one, C, &one, A);
}
, 1
}
}
,

    {"dgemm", {"NN", FLOPS(2 * m * n * k), nullptr,
               CALL{dgemm_(p.l, p.l + 1, &p.m, &p.n, &p.k, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld);
}
, 3
}
}
, {"dsymm", {"LU", FLOPS(2 * m * n * (k == 0 ? n : m)), nullptr,
             CALL{dsymm_(p.l, p.l + 1, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld);
}
, 3
}
}
, {"dsyrk",
   {"UN", FLOPS(n* n* k), nullptr, CALL{dsyrk_(p.l, p.l + 1, &p.n, &p.k, &alpha, A, &p.ld, &beta, C, &p.ld);
}
, 3
}
}
, {"dsyr2k", {"UN", FLOPS(2 * n * n * k), nullptr,
              CALL{dsyr2k_(p.l, p.l + 1, &p.n, &p.k, &alpha, A, &p.ld, B, &p.ld, &beta, C, &p.ld);
}
, 3
}
}
, {"dtrmm", {"LUNN", FLOPS(m* n*(k == 0 ? n : m)), nullptr,
             CALL{dtrmm_(p.l, p.l + 1, p.l + 2, p.l + 3, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld);
}
, 3
}
}
, {"dtrsm", {"LUNN", FLOPS(m* n*(k == 0 ? n : m)), nullptr,
             CALL{dtrsm_(p.l, p.l + 1, p.l + 2, p.l + 3, &p.m, &p.n, &alpha, A, &p.ld, B, &p.ld);
}
, 3
}
}
,
}
;

// A diagonal of 1 and little beside it: repeated solves and products stay in range.
std::vector<double> operand(std::size_t rows, std::size_t columns) {
  std::vector<double> v(rows * columns);
  std::uint32_t seed = 1;
  for (double& x : v) x = ((seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.5) / rows;
  for (std::size_t i = 0; columns > 1 && i < std::min(rows, columns); ++i) v[i * (rows + 1)] = 1;
  return v;
}

// How many calls fill about 20 ms.
long calls_for(const Routine& routine, Problem& p) {
  for (long calls = 1;; calls *= 4) {
    const double start = now();
    for (long i = 0; i < calls; ++i) routine.call(p);
    const double time = now() - start;
    if (time > 0.004) return std::max<long>(1, calls * 0.02 / time);
  }
}
double seconds(const Routine& routine, Problem& p, long calls) {
  const double start = now();
  for (long i = 0; i < calls; ++i) routine.call(p);
  return (now() - start) / calls;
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
  if (letters.empty()) letters = routine.letters;
  std::printf("%-8s %-5s %-16s %7s %11s %9s %9s\n", name.c_str(), letters.c_str(), "size", "threads",
              routine.traffic ? "GB/s" : "GF/s", "of limit", threads.size() > 1 ? "gain" : versus.c_str());
  for (const std::string& size : sizes) {
    int m = 0, n = 0, k = 0;
    const int given = std::sscanf(size.c_str(), "%dx%dx%d", &m, &n, &k);
    if (given < 2) n = m;
    if (given < 3) k = n;
    const bool matrix = routine.matrices > 0;
    const int rows = matrix ? std::max({m, n, k}) : m;
    // A leading dimension beside a power of two keeps the columns out of each other's cache sets.
    const int ld = matrix ? rows + (rows % 64 == 0 ? 8 : 0) : rows;
    Problem p{m, n, k, operand(ld, matrix ? rows : 1), {}, {}, ld, letters.c_str()};
    p.b = routine.matrices == 3 ? p.a : operand(rows, 1);
    p.c = p.b;
    double first = 0;
    for (int t : threads) {
      jorv_serv_set_num_threads(t);
      const double side =
          letters[0] == 'R' ? 0 : k;  // a triangle or symmetric matrix on the right has order n
      const double flops = routine.flops(m, n, side);
      const Traffic traffic = routine.traffic ? routine.traffic(m, n, k) : Traffic{};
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
        const double limit = routine.traffic ? memory.seconds() : flops / arithmetic_limit(isa, t);
        const double time = measured(routine, letters, calls);
        best = std::min(best, time);
        share.push_back(limit / time);
        if (!versus.empty())
          against.push_back(flops / time * measured(other, other.letters, other_calls) /
                            other.flops(m, n, k));
      }
      const double amount = routine.traffic ? 8 * (traffic.read + 2 * traffic.update) : flops;
      std::printf("%-14s %-16s %7d %11.3f %8.1f%%", "", size.c_str(), t, amount / best / 1e9,
                  100 * median(share));
      if (t == threads.front()) first = best;
      else std::printf(" %8.2fx", first / best);
      if (!versus.empty()) std::printf(" %8.1f%%", 100 * median(against));
      std::puts("");
    }
  }
}
