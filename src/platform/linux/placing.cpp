// Lets threads wake up on processors of their own.
#include "platform/placing.hpp"

#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/linux/processors.hpp"
#include "platform/runtime.hpp"

namespace platform {
namespace {

// Where the threads that are held may run otherwise. One caller at a time holds some.
constinit Mask usual{};

bool is_taken(std::int32_t processor, const Place* begin, const Place* end) {
  return std::any_of(begin, end, [=](const Place& place) { return place.processor == processor; });
}

bool is_held(const Place& place) {
  Mask now;
  const long length = get_affinity(now, place.thread);
  return length > 0 && std::memcmp(now.bits, Mask::only(place.processor).bits, length) == 0;
}

}  // namespace

Place own_place() { return {static_cast<std::int32_t>(syscall(SYS_gettid)), sched_getcpu()}; }

// The OpenMP runtime starts and ends its threads together, so the first helper tells for all whether they are
// still there: their numbers may have passed to other processes. Those that somebody has confined stay so.
void hold_apart(Place* places, std::int32_t count) {
  Place* const end = places + count;
  const std::int32_t first = count > 1 ? places[1].thread : 0;
  const bool is_there = first != 0 && syscall(SYS_tgkill, getpid(), first, 0) == 0;
  const long length = is_there ? get_affinity(usual, first) : 0;
  const bool are_free = length > 0 && usual.count() >= runtime::omp_get_num_procs();
  const auto is_free = [=](std::int32_t thread) {
    Mask own;
    return get_affinity(own, thread) == length && std::memcmp(own.bits, usual.bits, length) == 0;
  };
  std::int32_t next = 0;
  for (Place* place = places + 1; place < end; ++place) {
    if (are_free && is_taken(place->processor, places, place)) {
      while (next < Mask::Most && (!usual.has(next) || is_taken(next, places, end))) ++next;
      place->processor = next;
    }
    const bool held = are_free && place->thread != 0 && place->processor < Mask::Most &&
                      is_free(place->thread) &&
                      set_affinity(Mask::only(place->processor), length, place->thread);
    if (!held) *place = {};
  }
}

void release(const Place& held) {
  if (is_held(held)) set_affinity(usual, sizeof usual, held.thread);
}
void release_elsewhere(const Place& held) {
  if (!is_held(held)) return;
  Mask others = usual;
  others.bits[held.processor / 8] &= static_cast<unsigned char>(~(1 << held.processor % 8));
  set_affinity(others, sizeof others, held.thread);
  set_affinity(usual, sizeof usual, held.thread);
}

// Before version 5.9 the system doesn't tell.
std::int32_t count_filters() {
  std::FILE* status = std::fopen("/proc/thread-self/status", "re");
  if (!status) return -1;
  std::int32_t filters = -1;
  char line[256];
  while (filters < 0 && std::fgets(line, sizeof line, status))
    std::sscanf(line, "Seccomp_filters: %d", &filters);
  std::fclose(status);
  return filters;
}

}  // namespace platform
