// The processors of the process's own group, and how a thread moves among them.
#include <windows.h>

#include <bit>

#include "platform/platform.hpp"

namespace platform {
namespace {

// A bit for each; none when the process is confined to a part of them.
DWORD_PTR all_processors() {
  DWORD_PTR own, all;
  return GetProcessAffinityMask(GetCurrentProcess(), &own, &all) && own == all ? all : 0;
}

// Returns the thread's former processors, or 0 when it stays on them.
DWORD_PTR move_to(DWORD_PTR processors) {
  const DWORD_PTR former = SetThreadAffinityMask(GetCurrentThread(), processors);
  if (former) Sleep(0);
  return former;
}

}  // namespace

// A process that spans several groups of processors is told none.
std::int32_t usable_processors(std::int32_t) {
  DWORD_PTR own, all;
  return GetProcessAffinityMask(GetCurrentProcess(), &own, &all) ? std::popcount(own) : 0;
}

bool may_count_cores() { return all_processors() != 0; }

void on_each_processor(void (*visit)(void* context), void* context) {
  DWORD_PTR own = 0;
  for (DWORD_PTR left = all_processors(); left; left &= left - 1) {
    const DWORD_PTR former = move_to(left & -left);
    if (!former) continue;
    if (!own) own = former;
    visit(context);
  }
  if (own) move_to(own);
}

Cores listed_cores() {
  SYSTEM_LOGICAL_PROCESSOR_INFORMATION list[512];  // a group has 64 processors, with a few caches each
  DWORD bytes = sizeof list;
  Cores found{0, 0, 0};
  if (!GetLogicalProcessorInformation(list, &bytes)) return found;
  for (DWORD i = 0; i < bytes / sizeof *list; ++i) {
    if (list[i].Relationship == RelationProcessorPackage) ++found.packages;
    if (list[i].Relationship != RelationProcessorCore) continue;
    ++found.physical;
    found.logical += std::popcount(list[i].ProcessorMask);
  }
  return found.packages > 0 ? found : Cores{0, 0, 0};
}
double listed_frequency() { return 0; }

}  // namespace platform
