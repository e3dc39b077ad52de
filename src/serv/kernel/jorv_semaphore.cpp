// The spin lock under which the services settle what is settled once.
#include <immintrin.h>
#include <sched.h>

#include <atomic>

#include "serv/services.hpp"

namespace serv {
namespace {
constinit std::atomic<int32_t> held{0};
}

void lock() {
  for (int32_t tries = 0; held.exchange(1, std::memory_order_acquire); ++tries) {
    // The holder may have lost its core: after some microseconds spinning only delays it.
    if (tries < 1000) _mm_pause();
    else sched_yield();
  }
}

void unlock() { held.store(0, std::memory_order_release); }

}  // namespace serv
