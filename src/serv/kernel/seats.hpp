// Where the threads of a region wake up. Some systems wake threads close together, lest a virtual machine use
// many processors, and leave them there for hundreds of milliseconds: two of them share a processor while
// another one has nothing to do. So each helper is told its processor before it is woken, and now and then
// while it is awake, and may go elsewhere once it runs. A real-time thread may keep that processor for a
// second, and the region lasts until all have come: so those that are still late when the caller has done its
// work may go elsewhere too.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/team.hpp"
#include "serv/waiting.hpp"

// There is one object. A region that finds it taken does without.
class Seats {
 public:
  static Seats* take(idx threads);  // before the region wakes them; null when it does without
  void sit(Team self);              // each thread of the region when it comes
  void release_late();              // the caller when its own work is done
  void leave();                     // after the region

  // The system has just let this process move threads. It may be asked again until there are new filters.
  static void allow();
  static void forget();  // in a forked process

 private:
  static constexpr idx Most = 256;
  // The OpenMP runtime gives a caller the same helpers each time, so their numbers are known before they
  // come. But when callers change how many they have, the helpers can change hands. One that is held then may
  // run a region of the program, and the threads that it starts there would keep the one processor for ever.
  struct Seat {
    std::atomic<std::int32_t> thread, processor, held;  // the last is a thread too, or 0
  };

  std::atomic<bool> taken_ = false;
  std::atomic<Ticks> changed_hands_ = 0;  // when that was last seen
  idx held_ = 0;
  Seat seats_[Most]{};
};
