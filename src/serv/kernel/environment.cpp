// The one reader of the environment.
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <initializer_list>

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
  const char* value = hidden(name) ? nullptr : std::getenv(name);
  const std::size_t length = value ? std::strlen(value) : 0;
  const bool fits = size > 0 && length < static_cast<std::size_t>(size);
  if (fits && value) std::memcpy(text, value, length + 1);
  else if (size > 0) *text = '\0';
  return fits ? static_cast<int32_t>(length) : -static_cast<int32_t>(length);
}

void set_envmode_variable(int32_t new_mode) { mode.store(new_mode, std::memory_order_relaxed); }
int32_t get_envmode_variable() { return mode.load(std::memory_order_relaxed); }

}  // namespace serv
