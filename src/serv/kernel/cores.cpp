// Counts cores and processor packages.
#include "serv/kernel/cores.hpp"

#include <algorithm>
#include <bit>
#include <bitset>

#include "serv/kernel/processor.hpp"

namespace serv {
namespace {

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

// The packages and cores that the visits have met.
struct Census {
  const int smt = width(std::max(Identifier().logical / Identifier().cores, 1u));
  std::bitset<256> packages, keys;
  int32_t logical = 0;

  void add_this_processor() {
    const Identifier here;
    const uint32_t package = here.id & (0xFF << width(here.logical)) & 0xFF;
    const uint32_t core = here.id & ((0xFF << smt) ^ (0xFF << (smt + width(here.cores)))) & 0xFF;
    packages[package] = keys[package | core] = true;
    ++logical;
  }
};

Cores count_cores() {
  if (!platform::may_count_cores()) return {-1, -1, -1};
  // The system's list first: a visit takes a millisecond for eight processors.
  const Cores listed = platform::listed_cores();
  return listed.physical > 0 ? listed : visit_processors();
}

}  // namespace

Cores visit_processors() {
  Census met;
  platform::on_each_processor([](void* census) { static_cast<Census*>(census)->add_this_processor(); }, &met);
  if (met.logical == 0) return {-1, -1, -1};
  const auto physical = static_cast<int32_t>(met.keys.count());
  return {met.logical, physical, met.packages.none() ? physical : static_cast<int32_t>(met.packages.count())};
}

const Cores& cores() {
  static const Cores counted = count_cores();
  return counted;
}

}  // namespace serv
