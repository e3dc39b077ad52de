// The LAPACK kernels of every set that this machine can run.
#pragma once

#include <cstring>

#include "lapack_ps/kernels.hpp"
#include "support/sets.hpp"

struct LapackKernelSet {
  const char* name;
  const lapack::ps::Norms& norms;
  const lapack::ps::Small& small;
  const lapack::ps::Lu& lu;
};

inline std::vector<LapackKernelSet> lapack_kernel_sets() {
  std::vector<LapackKernelSet> sets;
  for (const KernelSet& set : kernel_sets()) {
#define SET_ROW(which, ...)           \
  if (!std::strcmp(set.name, #which)) \
    sets.push_back({#which, lapack::ps::which::norms, lapack::ps::which::small, lapack::ps::which::lu});
    LAPACK_KERNEL_SETS(SET_ROW)
#undef SET_ROW
  }
  return sets;
}
