// Which kernel set this processor runs, decided once.
#include "serv/kernel/processor.hpp"

#include <cpuid.h>

#include <cstdlib>
#include <cstring>
#include <iterator>

#include "platform/platform.hpp"
#include "serv/kernel/jorv_semaphore.hpp"

namespace serv {
namespace {

Registers cpuid(uint32_t leaf, uint32_t subleaf) {
  Registers r;
  __cpuid_count(leaf, subleaf, r.eax, r.ebx, r.ecx, r.edx);
  return r;
}

uint64_t xcr0() {
  uint32_t low, high;
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return uint64_t{high} << 32 | low;
}

constinit Processor this_processor{cpuid, xcr0, JORV_ARVON_VENDOR};
static_assert(sizeof JORV_ARVON_VENDOR == 1 || sizeof JORV_ARVON_VENDOR == 13,
              "JORV_ARVON_VENDOR has 12 characters or none");

constinit std::atomic<int32_t> avx512_orq_enabled{0}, compatible_asked{0};

// Where a feature's bits stand, and what the operating system has to save for it.
enum Source { Leaf1Edx, Leaf1Ecx, Leaf7Ebx, Extended1Ecx };
enum State { Any, Fxsr, Ymm, Bounds, Zmm };
constexpr struct {
  int bit;
  Source source;
  uint32_t bits;
  State state;
} Features[]{
    {1, Leaf1Edx, 1u << 0, Any},             // FPU
    {2, Leaf1Edx, 1u << 15, Any},            // CMOV
    {3, Leaf1Edx, 1u << 23, Any},            // MMX
    {4, Leaf1Edx, 1u << 24, Any},            // FXSR
    {5, Leaf1Edx, 1u << 25, Fxsr},           // SSE
    {6, Leaf1Edx, 1u << 26, Fxsr},           // SSE2
    {7, Leaf1Ecx, 1u << 0, Fxsr},            // SSE3
    {8, Leaf1Ecx, 1u << 9, Fxsr},            // SSSE3
    {9, Leaf1Ecx, 1u << 19, Fxsr},           // SSE4.1
    {10, Leaf1Ecx, 1u << 20, Fxsr},          // SSE4.2
    {11, Leaf1Ecx, 1u << 22, Fxsr},          // MOVBE
    {12, Leaf1Ecx, 1u << 23, Fxsr},          // POPCNT
    {13, Leaf1Ecx, 1u << 1, Fxsr},           // PCLMULQDQ
    {14, Leaf1Ecx, 1u << 25, Fxsr},          // AES
    {15, Leaf1Ecx, 1u << 29, Ymm},           // F16C
    {16, Leaf1Ecx, 1u << 28, Ymm},           // AVX
    {17, Leaf1Ecx, 1u << 30, Any},           // RDRAND
    {18, Leaf1Ecx, 1u << 12, Ymm},           // FMA
    {19, Leaf7Ebx, 1u << 3 | 1u << 8, Any},  // BMI1 and BMI2
    {20, Extended1Ecx, 1u << 5, Any},        // LZCNT
    {21, Leaf7Ebx, 1u << 4, Any},            // HLE
    {22, Leaf7Ebx, 1u << 11, Any},           // RTM
    {23, Leaf7Ebx, 1u << 5, Ymm},            // AVX2
    {27, Leaf7Ebx, 1u << 16, Zmm},           // AVX512F
    {28, Leaf7Ebx, 1u << 19, Any},           // ADX
    {29, Leaf7Ebx, 1u << 18, Any},           // RDSEED
    {32, Leaf7Ebx, 1u << 27, Zmm},           // AVX512ER
    {33, Leaf7Ebx, 1u << 26, Zmm},           // AVX512PF
    {34, Leaf7Ebx, 1u << 28, Zmm},           // AVX512CD
    {35, Leaf7Ebx, 1u << 29, Fxsr},          // SHA
    {36, Leaf7Ebx, 1u << 14, Bounds},        // MPX
};

[[noreturn]] void below_minimum() {
  print(0, 1210, 0);
  print(0, 1211, 0);
  platform::end_process();
}

// JORV_DEBUG_CPU_TYPE: a code, or -1 for anything else. A 0 counts only as the exact text.
int32_t forced_code() {
  char text[32];
  if (getenv("JORV_DEBUG_CPU_TYPE", text, sizeof text) <= 0) return -1;
  const long code = std::strtol(text, nullptr, 10);
  return (code > Code::Def && code <= last_code) || std::strcmp(text, "0") == 0 ? static_cast<int32_t>(code)
                                                                                : -1;
}

// Beyond its last leaf a processor answers with the data of another one.
Registers leaf_if_any(const Processor& p, uint32_t leaf) {
  return leaf <= p.cpuid(leaf & 0x80000000, 0).eax ? p.cpuid(leaf, 0) : Registers{};
}

uint64_t read_features(const Processor& p) {
  if (p.cpuid(0, 0).eax == 0) return 1;
  const Registers one = p.cpuid(1, 0);
  const uint32_t words[]{one.edx, one.ecx, leaf_if_any(p, 7).ebx, leaf_if_any(p, 0x80000001).ecx};
  const uint64_t saved = one.ecx >> 27 & 1 ? p.xcr0() : 0;
  const bool ymm = (saved & 0x6) == 0x6;
  const bool states[]{true, (one.edx >> 24 & 1) != 0, ymm, ymm && (saved & 0x18) == 0x18,
                      ymm && (saved & 0xE0) == 0xE0};

  uint64_t features = 1;
  for (const auto& f : Features)
    if (states[f.state] && (words[f.source] & f.bits) == f.bits) features |= 1ull << f.bit;
  const uint32_t model = (one.eax >> 12 & 0xF0) | (one.eax >> 4 & 0xF);
  if (model == 0x1C || model == 0x26 || model == 0x27) features |= 1ull << 31;
  return features;
}

}  // namespace

constinit Processor* processor = &this_processor;
constinit std::atomic<uint64_t> feature_indicator{0};
constinit std::atomic<int32_t> cpu_type{-1};

int32_t hardware_code(uint64_t features, bool avx512_orq) {
  const auto all = [features](uint64_t bits) { return (features & bits) == bits; };
  if (avx512_orq && all(Avx512OrqLevel)) return Code::Avx512Orq;
  int32_t code = Code::Avx2;
  for (const uint64_t level : {Avx2Level, Avx, Sse42, Ssse3, Sse3, Sse2}) {
    if (all(level)) return code;
    --code;
  }
  return -1;
}

void features_init() { feature_indicator.store(read_features(*processor), std::memory_order_relaxed); }

uint64_t features() {
  if (feature_indicator.load(std::memory_order_relaxed) == 0) features_init();
  return feature_indicator.load(std::memory_order_relaxed);
}

FmaEncoding fma_encoding() {
  if (!(features() & Avx)) return NoFma;
  if (features() & Fma) return Fma3;
  return once(processor->fma4, [] { return leaf_if_any(*processor, 0x80000001).ecx >> 16 & 1; }) ? Fma4
                                                                                                 : NoFma;
}

bool vendor_is(const char* characters) {
  const Registers r = processor->cpuid(0, 0);
  const uint32_t vendor[]{r.ebx, r.edx, r.ecx};
  return std::memcmp(vendor, characters, sizeof vendor) == 0;
}

int32_t arvon_cpu_true() {
  return once(processor->tuned,
              [] { return *processor->tuned_vendor == '\0' || vendor_is(processor->tuned_vendor); });
}

int32_t cpuhasulx_true() { return (features() & Sse41) != 0; }

int32_t get_cpu_type(int32_t afresh) {
  if (!afresh) return cpu_type.load(std::memory_order_relaxed);
  if (!arvon_cpu_true()) return Code::Def;
  const int32_t code = hardware_code(features(), is_avx512_orq_enabled());
  if (code < 0) below_minimum();
  return code;
}

int32_t cpu_detect() {
  if (const int32_t code = get_cpu_type(0); code >= 0) return code;
  const int32_t hardware = get_cpu_type(1);  // may end the process, so not under the lock
  const Locked locked;
  if (const int32_t code = get_cpu_type(0); code >= 0) return code;

  const int32_t mode = cbwr_get_nolock(1);
  int32_t code = forced_code();
  if (code == Code::Avx512Orq) avx512_orq_enabled = 1;
  if (code < 0) {
    // From Branch::Compatible on.
    constexpr int32_t BranchCodes[]{Code::Def,   Code::Def, Code::Tolv, Code::Brak,     Code::Brak,
                                    Code::Brak3, Code::Avx, Code::Avx2, Code::Avx512Orq};
    static_assert(std::size(BranchCodes) == named_branches);
    code = mode <= Branch::Auto ? hardware : BranchCodes[mode - Branch::Compatible];
  }
  cpu_type.store(code, std::memory_order_relaxed);
  return code;
}

void unsupported_cpu() {
  print(0, 1213, 1, cpu_detect());
  platform::end_process();
}

int32_t enable_instructions(int32_t what) {
  constexpr int32_t Avx512Orq = 2, Compatible = 1536;
  if (what == Avx512Orq) avx512_orq_enabled = 1;
  if (what == Compatible) {
    if (cbwr_set(Branch::Compatible) != 0) return 0;
    compatible_asked = 1;
  }
  return what == 1 || what == Avx512Orq || what == Compatible;
}

int32_t is_avx512_orq_enabled() { return avx512_orq_enabled; }
int32_t is_avx512_enabled() { return 0; }
int32_t sngl_was_called() { return compatible_asked; }

}  // namespace serv
