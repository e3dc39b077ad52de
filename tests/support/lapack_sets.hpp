// One table of LAPACK kernels in every set that this machine can run:
//   for (const auto& set : SETS_OF(norms)) ... set.name ... set->xdlange(...)
#pragma once

#include <cstring>

#include "lapack_ps/table.hpp"
#include "support/sets.hpp"

template <class Table>
struct LapackKernelSet {
  const char* name;
  const Table* table;

  const Table* operator->() const { return table; }
};

template <class Table>
std::vector<LapackKernelSet<Table>> those_that_run(std::initializer_list<LapackKernelSet<Table>> all) {
  std::vector<LapackKernelSet<Table>> sets;
  for (const KernelSet& running : kernel_sets())
    for (const auto& set : all)
      if (!std::strcmp(set.name, running.name)) sets.push_back(set);
  return sets;
}

#define NAMED_TABLE(set, table) LapackKernelSet{#set, &lapack::ps::set::table},
#define SETS_OF(table) those_that_run({ PROCESSOR_SETS(NAMED_TABLE, table) })
