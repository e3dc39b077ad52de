// Where the threads of a region run. Helpers that were asleep may wake up on a processor that another one
// has, and wait there until that one has done its part: some systems wake threads close together, lest a
// virtual machine use many processors. The call would take twice as long. So its own thread looks who is
// late, and moves them apart.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/team.hpp"
#include "serv/waiting.hpp"

// There is one object. A region that finds it taken does without.
class Seats {
 public:
  static Seats* take();  // before the region; null when there are none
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
  std::atomic<Ticks> crowded_ = 0;  // when the processors were last found so
  Seat seats_[Most]{};
};

// When to look for them: in the first large call after a pause, and in the next one after threads have slept
// in a call. But only a few times until they rest again: where another program has a processor, threads sleep
// in each call, and moving them about costs more.
class Apart {
 public:
  bool is_doubtful(idx threads, Ticks saving, bool rested, bool slept) {
    if (rested) looks_ = 4;
    doubtful_ |= rested || slept;
    if (!doubtful_ || looks_ == 0 || saving < threads * WorthLooking) return false;
    doubtful_ = false, --looks_;
    return true;
  }

 private:
  static constexpr Ticks WorthLooking = Millisecond / 4;  // a part
  int looks_ = 0;                                         // left
  bool doubtful_ = false;
};
