// Moves threads that wait for one another's processors.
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

// Where it runs or waits to run; -1 if it sleeps, or isn't one of this process.
std::int32_t processor_of(std::int32_t thread) {
  char text[1024];
  std::snprintf(text, sizeof text, "/proc/self/task/%d/stat", thread);
  std::FILE* file = std::fopen(text, "re");
  if (!file) return -1;
  text[std::fread(text, 1, sizeof text - 1, file)] = '\0';
  std::fclose(file);
  return read_processor(text);
}

// One that is allowed and has none of the places, the first from `from` on; -1 when there is none.
std::int32_t free_processor(const Mask& allowed, const Place* places, std::int32_t count, std::int32_t from) {
  for (std::int32_t i = 0; i < Mask::Most; ++i) {
    const std::int32_t k = (from + i) % Mask::Most;
    const auto is_there = [=](const Place& place) { return place.processor == k; };
    if (allowed.has(k) && std::none_of(places, places + count, is_there)) return k;
  }
  return -1;
}

// A thread that waits moves at once, and stays there when it gets the others back. One that has been confined
// since the OpenMP runtime started would not get them back when that ends, so it stays where it is.
bool move_to_free(Place& late, const Place* places, std::int32_t count) {
  Mask own{};
  const long length = get_affinity(own, late.thread);
  const std::int32_t all = runtime::omp_get_num_procs();
  if (length <= 0 || own.count() < all) return false;
  // Others may choose at the same time, so each begins to look at another one.
  const std::int32_t next = free_processor(own, places, count, late.thread % all);
  if (next < 0) return false;
  if (!set_affinity(Mask::only(next), length, late.thread)) return false;
  set_affinity(own, length, late.thread);
  late.processor = next;
  return true;
}

}  // namespace

// The name of a thread may hold anything. After it come the state, which is the third field, and later the
// processor, the 39th.
std::int32_t read_processor(const char* stat) {
  const char* field = std::strrchr(stat, ')');
  if (!field || std::strncmp(field, ") R ", 4) != 0) return -1;
  for (int i = 2; field && i < 39; ++i) field = std::strchr(field + 1, ' ');
  std::int32_t processor = -1;
  if (field) std::sscanf(field, "%d", &processor);
  return processor;
}

Place own_place() { return {static_cast<std::int32_t>(syscall(SYS_gettid)), sched_getcpu()}; }

void find_late(Place* places, std::int32_t count) {
  for (Place* late = places; late < places + count; ++late)
    if (late->thread != 0) late->processor = processor_of(late->thread);
}

bool place_apart(Place* places, std::int32_t count) {
  Place* const end = places + count;
  bool moved = false;
  for (Place* late = places; late < end; ++late) {
    const auto is_there = [=](const Place& place) { return place.processor == late->processor; };
    if (late->thread != 0 && late->processor >= 0 && std::count_if(places, end, is_there) > 1)
      moved |= move_to_free(*late, places, count);
  }
  return moved;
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
