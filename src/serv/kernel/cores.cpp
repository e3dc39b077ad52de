// Counts cores and processor packages.
#include "serv/kernel/cores.hpp"

#include <omp.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <bitset>
#include <climits>
#include <cstdlib>
#include <cstring>

#include "serv/kernel/processor.hpp"

namespace serv {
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

// The identifier of the processor that runs this, with the widths of its fields.
struct Identifier {
  uint32_t id, logical = 1, cores = 1;  // in this package

  Identifier() {
    const uint32_t leaves = processor->cpuid(0, 0).eax, several = 1u << 28, cache_type = 0x1F;
    const Registers one = processor->cpuid(1, 0);
    id = one.ebx >> 24;
    if (!(one.edx & several) || !arvon_cpu_true()) return;
    if (leaves >= 4) {
      const uint32_t four = processor->cpuid(4, 0).eax;
      if (!(four & cache_type)) return;  // its maker leaves the leaf empty: all cores would count as one
      cores = (four >> 26) + 1;
    }
    logical = std::max(one.ebx >> 16 & 0xFF, 1u);
  }
};

int width(uint32_t count) { return std::bit_width(count - 1); }

Cores count_cores() {
  Mask own{};
  const long length = get_affinity(own);
  if (length <= 0 || !set_affinity(own, length)) return {-1, -1, -1};
  // The file first: a visit takes a millisecond for eight processors.
  if (std::FILE* text = std::fopen("/proc/cpuinfo", "r")) {
    const Cores listed = read_cpuinfo(text);
    std::fclose(text);
    if (listed.physical > 0) return listed;
  }
  return visit_processors();
}

}  // namespace

Cores visit_processors() {
  Mask own{};
  const long length = get_affinity(own);
  const int smt = width(std::max(Identifier().logical / Identifier().cores, 1u));
  std::bitset<256> packages, keys;
  int32_t logical = 0;
  for (int32_t k = 0, n = std::min(omp_get_num_procs(), Mask::Most); k < n; ++k) {
    Mask one{};
    one.bits[k / 8] = static_cast<unsigned char>(1 << k % 8);
    if (!set_affinity(one, length)) continue;
    const Identifier here;
    const uint32_t package = here.id & (0xFF << width(here.logical)) & 0xFF;
    const uint32_t core = here.id & ((0xFF << smt) ^ (0xFF << (smt + width(here.cores)))) & 0xFF;
    packages.set(package);
    keys.set(package | core);
    ++logical;
  }
  set_affinity(own, length);
  const int32_t physical = std::max(static_cast<int32_t>(keys.count()), 1);
  return {logical, physical, packages.none() ? physical : static_cast<int32_t>(packages.count())};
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

const Cores& cores() {
  static const Cores counted = count_cores();
  return counted;
}

}  // namespace serv
