// Progress reports of the blocked factorizations.
#include <atomic>

#include "serv/services.hpp"

namespace serv {
namespace {
constinit std::atomic<ProgressHandler> installed{nullptr};
}

ProgressHandler set_progress(ProgressHandler handler) {
  const ProgressHandler former = installed.exchange(handler);
  return former ? former : default_progress;
}

void set_progress_interface(ProgressHandler handler) {
  ProgressHandler none = nullptr;
  if (!installed.load(std::memory_order_acquire)) installed.compare_exchange_strong(none, handler);
}

int32_t progress(const int32_t* thread, const int32_t* step, const char* stage, int32_t stage_length) {
  const ProgressHandler handler = installed.load(std::memory_order_acquire);
  return (handler ? handler : default_progress)(thread, step, stage, stage_length);
}

int32_t default_progress(const int32_t*, const int32_t*, const char*, int32_t) { return 0; }

}  // namespace serv
