// What the library knows of the processor. All of it is read through one record, so a test can put any
// processor in its place.
#pragma once

#include <atomic>
#include <cstddef>

#include "serv/sets.hpp"

namespace serv {

struct Registers {
  uint32_t eax, ebx, ecx, edx;
};

struct Processor {
  Registers (*cpuid)(uint32_t leaf, uint32_t subleaf);
  uint64_t (*xcr0)();
  // The vendor string (12 characters) of the processors that the library is tuned for; empty: of all.
  const char* tuned_vendor;

  // Found out at the first need.
  std::atomic<int32_t> tuned{-1}, barcelona{-1}, fma4{-1}, microarchitecture{-1};
  std::atomic<bool> caches_read{false};
  int32_t caches[5]{};  // the number of levels and the bytes of each
};
extern constinit Processor* processor;

// Two more findings, which a host program can read too.
extern constinit std::atomic<uint64_t> feature_indicator API("__arvon_jorv_feature_indicator_x");  // or 0
extern constinit std::atomic<int32_t> cpu_type API("jorv_cpu_type");                               // or -1

// What `find` says, asked once: CPUID costs more than a microsecond on a virtual machine.
template <class Find>
int32_t once(std::atomic<int32_t>& known, Find find) {
  int32_t answer = known.load(std::memory_order_relaxed);
  if (answer < 0) known.store(answer = find(), std::memory_order_relaxed);
  return answer;
}

// Tables that are indexed by a code or a named branch have to be as long as this.
#define ONE_MORE(set) +1
inline constexpr std::size_t codes = 0 PROCESSOR_SETS(ONE_MORE);
#undef ONE_MORE
inline constexpr int32_t last_code = Code::Avx512Orq;
WITH_AVX512(static_assert(codes == last_code + 1, "a code without its set runs the kernels of another one");)
inline constexpr int32_t last_branch = Branch::Avx512Orq;
inline constexpr std::size_t named_branches = last_branch - Branch::Compatible + 1;

// Bits of the feature word; bit 0 marks it as computed.
enum Feature : uint64_t {
  Sse2 = 1ull << 6,
  Sse3 = 1ull << 7,
  Ssse3 = 1ull << 8,
  Sse41 = 1ull << 9,
  Sse42 = 1ull << 10,
  Pclmulqdq = 1ull << 13,
  Aes = 1ull << 14,
  Avx = 1ull << 16,
  Fma = 1ull << 18,
  Bmi = 1ull << 19,
  Lzcnt = 1ull << 20,
  Avx2 = 1ull << 23,
  Avx512F = 1ull << 27,
  Avx512Er = 1ull << 32,
  Avx512Pf = 1ull << 33,
  Avx512Cd = 1ull << 34,
  // What a set needs.
  Avx2Level = Avx | Fma | Pclmulqdq | Bmi | Lzcnt | Avx2,
  Avx512OrqLevel = Avx2Level | Avx512F | Avx512Er | Avx512Pf | Avx512Cd,
};
void features_init() API("__arvon_jorv_features_init_x");  // fills feature_indicator
uint64_t features();                                       // the same word, filled if need be
// A Code, or -1 without SSE2.
int32_t hardware_code(uint64_t features, bool avx512_orq_enabled);

bool vendor_is(const char* characters);  // 12 of them

}  // namespace serv
