// The kernel sets by name, and which of them this machine can run.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.hpp"
#include "serv/sets.hpp"

// In the order of the processor codes, then cnr_def.
#define SET_NAME(set) #set,
inline const std::vector<std::string> all_sets { KERNEL_SETS(SET_NAME) };
#undef SET_NAME

// Whether a * b + c rounds once.
inline bool fuses(std::string_view set) { return set == "avx2" || set == "avx512_orq"; }

inline bool code_runs(int code) {
  __builtin_cpu_init();
  switch (code) {
    case Code::Tolv: return __builtin_cpu_supports("sse3");
    case Code::Brak: return __builtin_cpu_supports("ssse3");
    case Code::Brak3: return __builtin_cpu_supports("sse4.2");
    case Code::Avx: return __builtin_cpu_supports("avx");
    case Code::Avx2: return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
    case Code::Avx512Orq: return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512cd");
    default: return true;
  }
}

inline bool set_runs(const std::string& name) {
  for (int code = 0; code < int(all_sets.size()); ++code)
    if (name == all_sets[code]) return name == "cnr_def" || code_runs(code);
  return !platform::windows || name != "avx512_orq";
}

inline std::vector<std::string> runnable(std::vector<std::string> sets) {
  std::erase_if(sets, [](const std::string& set) { return !set_runs(set); });
  return sets;
}
