// Where the threads of a region wake up. Some systems wake threads close together, lest a virtual machine use
// many processors, and leave them there for hundreds of milliseconds: two of them share a processor while
// another one has nothing to do. So each helper that sleeps is told its processor before it is woken, and may
// go elsewhere once it runs.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/team.hpp"

// There is one object. A region that finds it taken does without.
class Seats {
 public:
  static Seats* take(idx threads);  // before the region wakes them; null when it does without
  void sit(Team self);              // each thread of the region when it comes
  void leave(idx came);             // after it

  // The system has just let this process move threads. It may be asked again until there are new filters.
  static void allow();
  static void forget();  // in a forked process

 private:
  static constexpr idx Most = 256;
  // The OpenMP runtime gives a caller the same helpers each time. So their numbers are known before they
  // come.
  struct Seat {
    std::atomic<std::int32_t> thread, processor;
  };

  std::atomic<bool> taken_ = false;
  idx held_ = 0;
  Seat seats_[Most]{};
};
