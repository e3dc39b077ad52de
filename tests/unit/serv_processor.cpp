// What the library makes of a processor.
#include <gtest/gtest.h>
#include <omp.h>

#include <set>

#include "blas/blas.hpp"
#include "serv/kernel/cores.hpp"
#include "support/processors.hpp"

namespace {

template <class Change>
Cpu changed(Cpu cpu, Change change) {
  change(cpu);
  return cpu;
}

TEST(Processor, KernelSetFollowsFeatures) {
  struct Row {
    const char* what;
    Cpu cpu;
    int code;
  };
  std::vector<Row> rows;
  for (int code = 0; code <= 5; ++code) rows.push_back({"plain", cpu_of_code(code), code});
  const auto row = [&](const char* what, int from, auto change, int code) {
    rows.push_back({what, changed(cpu_of_code(from), change), code});
  };
  row("AVX-512 not enabled by the host", 6, [](Cpu&) {}, 5);
  row("the system does not save YMM registers", 5, [](Cpu& c) { c.xcr0 = 0x3; }, 3);
  row("the system does not use XSAVE", 5, [](Cpu& c) { c.leaf1_ecx &= ~(1u << 27); }, 3);
  row("no LZCNT", 5, [](Cpu& c) { c.extended1_ecx = 0; }, 4);
  row("no BMI2", 5, [](Cpu& c) { c.leaf7_ebx &= ~(1u << 8); }, 4);
  row("no FMA", 5, [](Cpu& c) { c.leaf1_ecx &= ~(1u << 12); }, 4);
  row("another maker", 5, [](Cpu& c) { c.vendor = Cpu::OtherVendor; }, 0);
  for (const Row& r : rows) {
    const UseCpu use(r.cpu);
    EXPECT_EQ(serv::get_cpu_type(0), -1) << r.what;
    EXPECT_EQ(serv::cpu_detect(), r.code) << r.what << ", code " << r.code;
    EXPECT_EQ(serv::get_cpu_type(0), r.code);
  }
}

TEST(Processor, Avx512NeedsItsStateAndTheHostsConsent) {
  EXPECT_EQ(serv::hardware_code(serv::Avx512OrqLevel, false), 5);
  EXPECT_EQ(serv::hardware_code(serv::Avx512OrqLevel, true), 6);
  const auto features = [](const Cpu& cpu) {
    const UseCpu use(cpu);
    return serv::features();
  };
  Cpu cpu = cpu_of_code(6);
  EXPECT_EQ(features(cpu) & serv::Avx512OrqLevel, serv::Avx512OrqLevel);
  cpu.xcr0 = 0x7;
  EXPECT_EQ(serv::hardware_code(features(cpu), true), 5);

  cpu.leaf1_ecx = cpu.leaf1_edx = cpu.leaf7_ebx = cpu.extended1_ecx = ~0u, cpu.xcr0 = 0xFF;
  EXPECT_EQ(features(cpu), 0x1F38FFFFFFu);  // every bit that has a meaning, but that of the small models
}

TEST(Processor, ClassesOfOtherMakers) {
  const std::uint32_t Avx = 1u << 27 | 1u << 28, Fma3 = 1u << 12, Fma4 = 1u << 16;
  struct Row {
    const char* vendor;
    std::uint32_t family, leaf1_ecx, extended1_ecx;
    bool tuned, bulldozer, barcelona;
  };
  for (const Row& r : std::initializer_list<Row>{
           {"AuthenticAMD", 0x10, 0, 0, false, false, true},
           {"AuthenticAMD", 0x11, 0, 0, false, false, false},
           {"AuthenticAMD", 0x15, Avx, Fma4, false, true, false},
           {"AuthenticAMD", 0x17, Avx | Fma3, 0, false, true, false},
           {Cpu::OtherVendor, 6, Avx, 0, false, false, false},  // nothing that could run fused kernels
           {"TunedForThis", 6, Avx | Fma3, 0, true, false, false},
       }) {
    Cpu cpu = cpu_of_code(3);
    cpu.vendor = r.vendor, cpu.family = r.family, cpu.xcr0 = 0x7;
    cpu.leaf1_ecx |= r.leaf1_ecx, cpu.extended1_ecx = r.extended1_ecx;
    const UseCpu use(cpu);
    EXPECT_EQ(serv::arvon_cpu(), r.tuned) << r.vendor << r.family;
    EXPECT_EQ(serv::cpuisbulldozer(), r.bulldozer) << r.vendor << r.family;
    EXPECT_EQ(serv::cpuisitbarcelona(), r.barcelona) << r.vendor << r.family;
  }
}

TEST(Processor, TuningClassesAndCaches) {
  const int classes[]{0, 0, 32, 66, 128, 0};
  for (int code = 0; code <= 5; ++code) {
    const UseCpu use(cpu_of_code(code));
    EXPECT_EQ(serv::get_microarchitecture(), classes[code]);
  }
  const UseCpu use(cpu_of_code(3));
  int table[5];
  serv::cache_info(table);
  EXPECT_EQ(std::vector<int>(table, table + 5), (std::vector<int>{2, 32 << 10, 256 << 10, 0, 0}));
  EXPECT_EQ(serv::get_cache_size(0), 256 << 10);
  EXPECT_EQ(serv::get_cache_size(1), 32 << 10);
  EXPECT_EQ(serv::get_cache_size(3), -1);
  EXPECT_EQ(serv::get_cache_size(-1), -1);
}

TEST(Processor, CoresByTheirIdentifiers) {
  const auto visit = [](const char* vendor, std::uint32_t logical, bool leaf4) {
    Cpu cpu = cpu_of_code(3);
    cpu.vendor = vendor, cpu.logical = logical, cpu.leaf4 = leaf4;
    const UseCpu use(cpu);
    return serv::visit_processors();
  };
  const serv::Cores single = visit(Cpu().vendor, 1, true), twins = visit(Cpu().vendor, 2, true);
  if (single.logical < 2 || single.logical != omp_get_num_procs()) GTEST_SKIP() << "needs several processors";
  // Any, as a container may give them. Identifiers have 8 bits.
  std::set<int> numbers, pairs;
  const auto note = [](void* numbers) {
    static_cast<std::set<int>*>(numbers)->insert(current_processor() % 256);
  };
  platform::on_each_processor(note, &numbers);
  for (const int number : numbers) pairs.insert(number / 2);
  const int n = int(numbers.size());
  EXPECT_EQ(single.physical, n);
  EXPECT_EQ(twins.physical, int(pairs.size()));
  EXPECT_EQ(visit(Cpu::OtherVendor, 2, true).physical, n);
  EXPECT_EQ(visit(Cpu().vendor, 64, false).physical, n);
}

TEST(ProcessorDeathTest, StopsAtACodeWithoutKernels) {
  EXPECT_EXIT((dup2(STDERR_FILENO, STDOUT_FILENO), serv::cpu_type = 7, blas::dasum(0, {})),
              testing::ExitedWithCode(1), "CPU 7 is not supported");
}

TEST(ProcessorDeathTest, StopsWithoutSse2) {
  EXPECT_EXIT(
      {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        // The lock is free again: an exit handler may use the library.
        std::atexit([] { serv::deallocate(serv::allocate(100, 64)), serv::cbwr_set(2); });
        Cpu cpu;
        cpu.leaf1_edx = 1u << 24;
        const UseCpu use(cpu);
        serv::cpu_detect();
      },
      testing::ExitedWithCode(1), "minimum requirements.*\n.*SSE2");
}

}  // namespace
