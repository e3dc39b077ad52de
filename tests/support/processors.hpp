// Any processor in place of this one, for tests of what depends on it.
#pragma once

#include <cstring>

#include "serv/kernel/processor.hpp"
#include "support/system.hpp"

struct Cpu {
  const char* vendor = "TunedForThis";  // which is what UseCpu makes the library look for
  std::uint32_t family = 6, leaf1_ecx = 0, leaf1_edx = 0, leaf7_ebx = 0, extended1_ecx = 0;
  std::uint64_t xcr0 = 0;
  std::uint32_t level2_cache = 256 << 10;
  std::uint32_t logical = 1;  // processors in a package, all on one core
  bool leaf4 = true;          // tells of caches and cores
  char name_end[17] = "";     // the last 16 characters of its name

  static constexpr const char* OtherVendor = "SomebodyElse";
};

// The processors of the codes 0 ... 6.
inline Cpu cpu_of_code(int code) {
  Cpu cpu;
  cpu.leaf1_edx = 1u << 24 | 1u << 26;                             // FXSR, SSE2
  if (code >= 1) cpu.leaf1_ecx |= 1u << 0;                         // SSE3
  if (code >= 2) cpu.leaf1_ecx |= 1u << 9;                         // SSSE3
  if (code >= 3) cpu.leaf1_ecx |= 1u << 19 | 1u << 20 | 1u << 25;  // SSE4.1, SSE4.2, AES
  if (code >= 4) cpu.leaf1_ecx |= 1u << 27 | 1u << 28;             // OSXSAVE, AVX
  if (code >= 4) cpu.xcr0 = 0x7;
  if (code >= 5) cpu.leaf1_ecx |= 1u << 1 | 1u << 12;                         // PCLMULQDQ, FMA
  if (code >= 5) cpu.leaf7_ebx |= 1u << 3 | 1u << 5 | 1u << 8;                // BMI1, AVX2, BMI2
  if (code >= 5) cpu.extended1_ecx |= 1u << 5;                                // LZCNT
  if (code >= 6) cpu.leaf7_ebx |= 1u << 16 | 1u << 26 | 1u << 27 | 1u << 28;  // AVX-512 F, PF, ER, CD
  if (code >= 6) cpu.xcr0 = 0xE7;
  return cpu;
}

// The library sees this processor while the object lives. Kernels that were called before stay chosen.
class UseCpu {
 public:
  explicit UseCpu(const Cpu& cpu) : former_(serv::processor) {
    current = cpu;
    serv::processor = &record_;
  }
  ~UseCpu() {
    serv::processor = former_, serv::feature_indicator = former_features_, serv::cpu_type = former_type_;
  }
  UseCpu(const UseCpu&) = delete;
  UseCpu& operator=(const UseCpu&) = delete;

 private:
  inline static Cpu current;

  static serv::Registers cpuid(std::uint32_t leaf, std::uint32_t subleaf) {
    std::uint32_t name[3];
    std::memcpy(name, current.vendor, sizeof name);
    const auto cache = [](std::uint32_t type, std::uint32_t bytes) {  // 64-byte lines, 8 ways
      return serv::Registers{type, 7u << 22 | 63, bytes / 512 - 1, 0};
    };
    switch (leaf) {
      case 0: return {7, name[0], name[2], name[1]};
      case 1:
        return {current.family < 16 ? current.family << 8 : (current.family - 15) << 20 | 0xF00,
                std::uint32_t(current_processor()) << 24 | current.logical << 16, current.leaf1_ecx,
                current.leaf1_edx | std::uint32_t(current.logical > 1) << 28};
      case 4:
        if (!current.leaf4) return {};
        if (subleaf == 0) return cache(1, 32 << 10);
        if (subleaf == 1) return cache(2, 64 << 10);  // of instructions
        if (subleaf == 2) return cache(3, current.level2_cache);
        return {};
      case 7: return {0, current.leaf7_ebx, 0, 0};
      case 0x80000000: return {0x80000004, 0, 0, 0};
      case 0x80000001: return {0, 0, current.extended1_ecx, 0};
      case 0x80000004: {
        serv::Registers name;
        std::memcpy(&name, current.name_end, sizeof name);
        return name;
      }
      default: return {};
    }
  }
  static std::uint64_t xcr0() { return current.xcr0; }

  serv::Processor* former_;
  const std::uint64_t former_features_ = serv::feature_indicator.exchange(0);
  const std::int32_t former_type_ = serv::cpu_type.exchange(-1);
  serv::Processor record_{cpuid, xcr0, "TunedForThis"};
};
