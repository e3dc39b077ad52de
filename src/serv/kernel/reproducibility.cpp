// The reproducibility mode: from JORV_CBWR or from the host, until the processor code is fixed.
#include <atomic>
#include <iterator>
#include <string_view>

#include "serv/kernel/jorv_semaphore.hpp"
#include "serv/kernel/processor.hpp"

namespace serv {
namespace {

constinit std::atomic<int32_t> held{0};  // 0 is off
constinit std::atomic<bool> variable_read{false};

// The highest branch that this processor can run.
int32_t highest_branch(int32_t code) {
  if (!arvon_cpu_true()) return Branch::Auto;
  const int32_t brak = cpuhasulx_true() ? Branch::Sse41 : Branch::Ssse3;
  const int32_t branches[]{Branch::Sse2, Branch::Sse3,     brak, Branch::Sse42, Branch::Avx,
                           Branch::Avx2, Branch::Avx512Orq};
  static_assert(std::size(branches) >= codes);
  return code < 0 ? 0 : branches[code];
}

bool runs(int32_t branch) {
  return highest_branch(hardware_code(features(), is_avx512_orq_enabled())) >= branch;
}

int32_t named_branch(std::string_view word) {
  if (word.starts_with("BRANCH=")) word.remove_prefix(7);
  constexpr std::string_view Names[]{"COMPATIBLE", "SSE2", "SSE3", "SSSE3",     "SSE4_1",
                                     "SSE4_2",     "AVX",  "AVX2", "AVX512_ORQ"};
  static_assert(std::size(Names) == named_branches);
  int32_t branch = Branch::Compatible;
  for (const std::string_view name : Names) {
    if (word == name) return runs(branch) ? branch : Branch::Auto;
    ++branch;
  }
  return Branch::Auto;
}

bool settled() {
  return variable_read.load(std::memory_order_acquire) || held.load(std::memory_order_relaxed);
}

// A mode from the host that came before the variable was read stays; so does every mode once the processor
// code follows from it.
bool frozen() {
  return get_cpu_type(0) >= 0 ||
         (held.load(std::memory_order_relaxed) && !variable_read.load(std::memory_order_relaxed));
}

}  // namespace

int32_t cbwr_get_nolock(int32_t what) {
  if (what == -1) return held.load(std::memory_order_relaxed);
  if (what != 1) return -2;
  if (!settled()) {
    char text[128];
    if (getenv("JORV_CBWR", text, sizeof text) > 0) held.store(named_branch(text), std::memory_order_relaxed);
    variable_read.store(true, std::memory_order_release);
  }
  const int32_t mode = held.load(std::memory_order_relaxed);
  return mode == 0 ? Branch::Off : mode;
}

int32_t cbwr_get(int32_t what) {
  if (what != 1 || settled()) return cbwr_get_nolock(what);
  const Locked locked;
  return cbwr_get_nolock(what);
}

int32_t cbwr_set(int32_t mode) {
  constexpr int32_t NotOnThisProcessor = -3, NoSuchMode = -4, TooLate = -8;
  const Locked locked;
  if (frozen()) return mode == held.load(std::memory_order_relaxed) ? 0 : TooLate;
  if (mode == 0 || mode == Branch::Off) {
    held.store(0, std::memory_order_relaxed);
    variable_read.store(true, std::memory_order_release);
    return 0;
  }
  mode &= 0x3F;
  if (mode > last_branch) return NoSuchMode;
  if (mode != Branch::Auto && !(arvon_cpu_true() && runs(mode))) return NotOnThisProcessor;
  held.store(mode, std::memory_order_relaxed);
  return 0;
}

int32_t cbwr_get_auto_branch() { return highest_branch(get_cpu_type(1)); }

}  // namespace serv
