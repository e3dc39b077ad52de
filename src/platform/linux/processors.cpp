// What the kernel tells of the processors, and how it moves a thread among them.
#include "platform/linux/processors.hpp"

#include <omp.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace platform {
namespace {

// The kernel's own calls: they take masks of any length and tell the length that it uses.
struct Mask {
  static constexpr int32_t Most = 8192;
  unsigned char bits[Most / 8];
};
long get_affinity(Mask& mask) { return syscall(SYS_sched_getaffinity, 0, sizeof mask, &mask); }
bool set_affinity(const Mask& mask, long length) {
  return syscall(SYS_sched_setaffinity, 0, length, &mask) == 0;
}

}  // namespace

bool may_count_cores() {
  Mask own{};
  const long length = get_affinity(own);
  return length > 0 && set_affinity(own, length);
}

void on_each_processor(void (*visit)(void* context), void* context) {
  Mask own{};
  const long length = get_affinity(own);
  for (int32_t k = 0, n = std::min(omp_get_num_procs(), Mask::Most); k < n; ++k) {
    Mask one{};
    one.bits[k / 8] = static_cast<unsigned char>(1 << k % 8);
    if (set_affinity(one, length)) visit(context);
  }
  set_affinity(own, length);
}

Cores read_cpuinfo(std::FILE* text) {
  char line[512];
  long processors = 0, cores = 0, siblings = 0;
  int32_t packages[4096];
  long n = 0;  // of them
  while (std::fgets(line, sizeof line, text)) {
    const char* colon = std::strchr(line, ':');
    const auto is = [&](const char* key) { return std::strncmp(line, key, std::strlen(key)) == 0; };
    if (!colon) continue;
    const long value = std::strtol(colon + 1, nullptr, 10);
    if (is("processor")) {
      ++processors;
    } else if (is("physical id")) {
      const auto id = static_cast<int32_t>(value);
      if (id != -1 && n < std::ssize(packages) && std::count(packages, packages + n, id) == 0)
        packages[n++] = id;
    } else if (processors == 1 && is("cpu cores")) {
      cores = value;
    } else if (processors == 1 && is("siblings")) {
      siblings = value;
    }
  }
  const bool consistent = n > 0 && cores > 0 && siblings > 0 && cores <= INT_MAX / n && processors % n == 0 &&
                          processors / n == siblings;
  if (!consistent) return {0, 0, 0};
  return {static_cast<int32_t>(processors), static_cast<int32_t>(n * cores), static_cast<int32_t>(n)};
}

Cores listed_cores() {
  std::FILE* text = std::fopen("/proc/cpuinfo", "r");
  if (!text) return {0, 0, 0};
  const Cores listed = read_cpuinfo(text);
  std::fclose(text);
  return listed;
}

double listed_frequency() {
  std::FILE* text = std::fopen("/proc/cpuinfo", "r");
  if (!text) return 0;
  char line[512];
  const char* colon = nullptr;
  while (std::fgets(line, sizeof line, text)) {
    if (std::strncmp(line, "cpu MHz", 7) != 0) continue;
    colon = std::strchr(line, ':');
    break;
  }
  std::fclose(text);
  return colon ? std::strtod(colon + 1, nullptr) * 0.001 : 0;
}

}  // namespace platform
