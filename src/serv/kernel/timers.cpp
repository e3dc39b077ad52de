// Elapsed time by the processor's time-stamp counter, and clock frequencies.
#include <immintrin.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "serv/kernel/processor.hpp"
#include "serv/utilities.hpp"

namespace serv {
namespace {

double seconds() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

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

// The number before "MHz", "GHz" or "THz" in the last 16 characters of the processor's name, or 0.
double named_frequency() {
  if (processor->cpuid(0x80000000, 0).eax < 0x80000004) return 0;
  const Registers r = processor->cpuid(0x80000004, 0);
  char name[sizeof r + 1]{};
  std::memcpy(name, &r, sizeof r);
  const char* unit = std::strstr(name, "Hz");
  if (!unit || unit == name) return 0;
  const char* number = --unit;
  while (number > name && std::strchr("0123456789.", number[-1])) --number;
  const double scale = *unit == 'M' ? 1e-3 : *unit == 'G' ? 1 : *unit == 'T' ? 1e3 : 0;
  return std::strtod(number, nullptr) * scale;
}

double listed_frequency() {
  std::FILE* text = std::fopen("/proc/cpuinfo", "r");
  if (!text) return 0;
  char line[512];
  double frequency = 0;
  while (frequency == 0 && std::fgets(line, sizeof line, text)) {
    const char* colon = std::strchr(line, ':');
    if (colon && std::strncmp(line, "cpu MHz", 7) == 0) frequency = std::strtod(colon + 1, nullptr) * 1e-3;
  }
  std::fclose(text);
  return frequency;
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
  if (const double listed = listed_frequency(); listed > 0) return listed;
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
