// The kernel sets that this machine can run, for tests that go through them all.
#pragma once

#include <ostream>
#include <vector>

#include "blas/kernel/kernels.hpp"

struct KernelSet {
  const char* name;
  bool runs;
  const blas::Level1& level1;
  const blas::Level2& level2;
  const blas::Gemm& gemm;
  const blas::Level3& level3;
};
inline void PrintTo(const KernelSet& set, std::ostream* out) { *out << set.name; }

inline std::vector<KernelSet> kernel_sets() {
  __builtin_cpu_init();
  const bool avx = __builtin_cpu_supports("avx"),
             avx2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
  const bool avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512cd");
  std::vector<KernelSet> sets;
  const auto add = [&](const KernelSet& set) {
    if (set.runs) sets.push_back(set);
  };
#define SET_ROW(set, runs) \
  add({#set, runs, blas::set::level1, blas::set::level2, blas::set::gemm, blas::set::level3});
  SET_ROW(def, true)
  SET_ROW(cnr_def, true)
  SET_ROW(tolv, __builtin_cpu_supports("sse3"))
  SET_ROW(brak, __builtin_cpu_supports("ssse3"))
  SET_ROW(brak3, __builtin_cpu_supports("sse4.2"))
  SET_ROW(avx, avx)
  SET_ROW(avx2, avx2)
  SET_ROW(avx512_orq, avx512)
#undef SET_ROW
  return sets;
}
