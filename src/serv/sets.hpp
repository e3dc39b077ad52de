// The kernel sets and the processor codes that choose among them. This is the one list; the build reads it
// too. Nothing here may leave a symbol behind: kernel objects include this.
#pragma once

#include <initializer_list>

#include "serv/services.hpp"

// What serv::cpu_detect() answers. A higher code has the instructions of all lower ones.
namespace Code {
enum : int { Def, Tolv, Brak, Brak3, Avx, Avx2, Avx512Orq };
}

// The DLLs have no set for the last code.
#ifdef _WIN32
#define WITH_AVX512(...)
#else
#define WITH_AVX512(...) __VA_ARGS__
#endif

// S(set, further arguments...) for the set of each code, in the order of the codes.
// clang-format off
#define PROCESSOR_SETS(S, ...)            \
  S(def        __VA_OPT__(, __VA_ARGS__)) \
  S(tolv       __VA_OPT__(, __VA_ARGS__)) \
  S(brak       __VA_OPT__(, __VA_ARGS__)) \
  S(brak3      __VA_OPT__(, __VA_ARGS__)) \
  S(avx        __VA_OPT__(, __VA_ARGS__)) \
  S(avx2       __VA_OPT__(, __VA_ARGS__)) \
  WITH_AVX512(                            \
  S(avx512_orq __VA_OPT__(, __VA_ARGS__)))

// The BLAS has one more, which takes the place of the first three while a reproducibility mode is set.
#define KERNEL_SETS(S, ...)      \
  PROCESSOR_SETS(S, __VA_ARGS__) \
  S(cnr_def __VA_OPT__(, __VA_ARGS__))
// clang-format on

namespace serv {

// Of one table for each of PROCESSOR_SETS, the one that this processor runs.
template <class Table>
const Table& of_this_processor(std::initializer_list<const Table*> sets) {
  const auto code = static_cast<uint32_t>(cpu_detect());
  if (code >= sets.size()) unsupported_cpu();
  return *sets.begin()[code];
}

}  // namespace serv
