// The one reader of the environment.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <initializer_list>

#include "platform/platform.hpp"
#include "serv/services.hpp"

namespace serv {
namespace {

constinit std::atomic<int32_t> mode{0};

bool hidden(const char* name) {
  if (mode.load(std::memory_order_relaxed) <= 0) return false;
  for (const char* visible : {"ORQ_LD_LIBRARY_PATH", "SINK_LD_LIBRARY_PATH", "JORVROOT", "LANG"})
    if (std::strcmp(name, visible) == 0) return false;
  return true;
}

}  // namespace

int32_t getenv(const char* name, char* text, int32_t size) {
  const auto room = static_cast<std::size_t>(std::max(size, 0));
  const auto length = static_cast<int32_t>(hidden(name) ? -1 : platform::read_variable(name, text, room));
  if (length >= 0 && length < size) return length;
  if (size > 0) *text = '\0';
  return -std::max(length, 0);
}

void set_envmode_variable(int32_t new_mode) { mode.store(new_mode, std::memory_order_relaxed); }
int32_t get_envmode_variable() { return mode.load(std::memory_order_relaxed); }

}  // namespace serv
