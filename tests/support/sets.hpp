// The kernel sets that this machine can run, for tests that go through them all.
#pragma once

#include <ostream>
#include <string>
#include <vector>

#include "blas/kernel/kernels.hpp"
#include "support/set_names.hpp"
#include "support/system.hpp"

struct KernelSet {
  const char* name;
  const blas::Level1& level1;
  const blas::Level2& level2;
  const blas::Gemm& gemm;
  const blas::Level3& level3;
};
inline void PrintTo(const KernelSet& set, std::ostream* out) { *out << set.name; }

// The set's routine with this exported name, or null.
template <class Function>
Function* exported(const KernelSet& set, const std::string& name) {
  return reinterpret_cast<Function*>(symbol("jorv_blas_" + std::string(set.name) + "_" + name));
}

inline std::vector<KernelSet> kernel_sets() {
  std::vector<KernelSet> sets;
#define SET_ROW(set)  \
  if (set_runs(#set)) \
    sets.push_back({#set, blas::set::level1, blas::set::level2, blas::set::gemm, blas::set::level3});
  KERNEL_SETS(SET_ROW)
#undef SET_ROW
  return sets;
}
