// Where the threads of a region run. Helpers that were asleep may wake up on a processor that another one
// has, and wait there until that one has done its part: some systems wake threads close together, lest a
// virtual machine use many processors, and leave them there for hundreds of milliseconds. So now and then the
// calling thread looks who is late, and moves them apart. It shows only after a pause: when a program has
// worked alone for a tenth of a second, products of order 100 take 2.5 times as long without this, and after
// 10 ms a product of order 500 or a tall QR 1.3 times.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/team.hpp"
#include "serv/waiting.hpp"

// There is one object. A region that finds it taken does without, and so does one where somebody has just
// looked.
class Seats {
 public:
  static Seats* take();  // before the region; null when it does without
  void leave();          // after it

  void sit(Team self);              // each thread of the region when it comes
  void await_helpers(idx threads);  // then its own thread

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

  void enter(idx rank);
  // -1 until the thread has come.
  std::int32_t processor_of(idx rank) const { return seats_[rank].processor.load(std::memory_order_relaxed); }
  // Those that have not come, and perhaps one more. Tells whether to look again.
  bool move_apart(idx threads, idx also = -1);

  std::atomic<bool> taken_ = false;
  std::atomic<Ticks> looked_ = 0;  // when it was taken
  Seat seats_[Most]{};
};
