// How the parts of a call take their tasks from a common table, until it is empty or one of them stops all.
// One part alone can empty it, so it doesn't matter how many threads there are.
#pragma once

#include "serv/shared_lines.hpp"
#include "serv/waiting.hpp"

namespace lapack {

class Tasks {
 public:
  enum Claim { Claimed, NotYet, None };  // NotYet: what is left waits for tasks that are being worked on

  // claim(task) enters into the table that this part's last task is done, if it had one, and looks for the
  // next; one part at a time. run(task) is false when the work has to end.
  template <class Task, class Next, class Run>
  void take(Task task, Next claim, Run run) {
    for (bool had_one = false; !stopped_;) {
      lock_.wait([&] { return !held_ && !held_.exchange(true); });
      const idx seen = done_ += had_one;
      const Claim found = claim(task);
      held_ = false;
      lock_.ring();
      if (had_one) change_.ring();
      if (found == None) return;
      if (found == NotYet) change_.wait([&] { return done_ != seen || stopped_; }, help_others);
      else if (!run(task)) stop();
      had_one = found == Claimed;
    }
  }
  bool stopped() const { return stopped_; }

 private:
  void stop() {
    stopped_ = true;
    change_.ring();
  }

  std::atomic<bool> held_ = false;
  Bell lock_;
  alignas(64) std::atomic<idx> done_ = 0;
  std::atomic<bool> stopped_ = false;
  Bell change_;
};

}  // namespace lapack
