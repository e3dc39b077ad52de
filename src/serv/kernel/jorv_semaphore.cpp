// The spin lock under which the services settle what is settled once.
#include <atomic>

#include "serv/services.hpp"
#include "serv/waiting.hpp"

namespace serv {
namespace {
constinit std::atomic<int32_t> held{0};
__attribute__((constructor)) void be_free_after_fork() { platform::call_in_forked_processes(unlock); }
}  // namespace

void lock() {
  wait_until([] { return !held.exchange(1, std::memory_order_acquire); });
}

void unlock() { held.store(0, std::memory_order_release); }

}  // namespace serv
