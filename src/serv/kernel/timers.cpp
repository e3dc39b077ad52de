// Elapsed time by the processor's time-stamp counter, and clock frequencies.
#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "platform/platform.hpp"
#include "serv/kernel/processor.hpp"
#include "serv/utilities.hpp"

namespace serv {
namespace {

using platform::seconds;

uint64_t ticks() {
  _mm_lfence();  // what comes before has finished
  return __rdtsc();
}

struct Instant {
  uint64_t ticks;
  double seconds;
};

// Both clocks at once: the closest of several readings, as the thread may lose its core between the two.
Instant now() {
  Instant best{};
  uint64_t closest = ~uint64_t{0};
  for (int i = 0; i < 10; ++i) {
    const uint64_t before = ticks();
    const double time = seconds();
    const uint64_t between = ticks() - before;
    if (between < closest) closest = between, best = {before + between / 2, time};
  }
  return best;
}

double calibrate() {
  constexpr double Interval = 0.005;  // a hundred thousand times the error of a reading
  const Instant from = now();
  while (seconds() < from.seconds + Interval) {
  }
  const Instant to = now();
  const double frequency = static_cast<double>(to.ticks - from.ticks) / (to.seconds - from.seconds) * 1e-9;
  return frequency > 0 ? frequency : get_max_cpu_frequency();
}

// From the last 16 characters of the processor's name, which end like "2.60GHz" or "2600MHz". A blank or a
// point in a digit's place makes the answer negative.
double named_frequency() {
  if (processor->cpuid(0x80000000, 0).eax < 0x80000004) return 0;
  const Registers r = processor->cpuid(0x80000004, 0);
  char name[sizeof r];
  std::memcpy(name, &r, sizeof r);
  for (const char* unit = name + 4; *name && unit + 2 < std::end(name); ++unit) {
    const int scale = *unit == 'M' ? 1 : *unit == 'G' ? 1000 : *unit == 'T' ? 1000000 : 0;
    if (scale == 0 || unit[1] != 'H' || unit[2] != 'z') continue;
    const auto digit = [unit](int back) { return unit[-back] - '0'; };
    const int megahertz = unit[-3] == '.'
                              ? digit(4) * scale + digit(2) * (scale / 10) + digit(1) * (scale / 100)
                              : digit(4) * 1000 + digit(3) * 100 + digit(2) * 10 + digit(1);
    return megahertz * 0.001;
  }
  return 0;
}

}  // namespace

void get_cpu_clocks(uint64_t* count) { *count = ticks(); }

double get_clocks_frequency() {
  static const double frequency = calibrate();
  return frequency;
}

double dsecnd() {
  const double frequency = get_clocks_frequency();  // the first call takes a while
  return static_cast<double>(ticks()) / (frequency * 1e9);
}
float second() { return static_cast<float>(dsecnd()); }

double get_max_cpu_frequency() {
  if (const double named = named_frequency(); named > 0) return named;
  if (const double listed = platform::listed_frequency(); listed > 0) return listed;
  return get_cpu_frequency();
}

double get_cpu_frequency() {
  constexpr int32_t Decrements = 1000000;  // one takes a cycle
  double shortest = 1;
  for (int i = 0; i < 3; ++i) {
    const double start = seconds();
    fixedloop(Decrements);
    shortest = std::min(shortest, seconds() - start);
  }
  return Decrements / shortest * 1e-9;
}

void set_cpu_frequency() {}

int32_t fixedloop(int32_t count) {
  _mm_lfence();
  while (count > 0) __asm__ volatile(".rept 10\n\tdecl %0\n\t.endr" : "+r"(count) : : "cc");
  return 0;
}

}  // namespace serv
