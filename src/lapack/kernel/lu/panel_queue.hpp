// What the threads of an LU factorization do next. The columns are cut into blocks; the first `factored` of
// them are factored one after the other, and each such panel then updates all the blocks to its right. While
// one thread updates and factors the next panel the others do the updates that are left, leftmost first: the
// next panels are never late for long, and a block far right takes several updates in a row while it is in
// the cache.
#pragma once

#include <atomic>

#include "base/scratch.hpp"

namespace lapack {

class PanelQueue {
 public:
  struct Task {
    idx from = 1, to = 0;     // the panels whose updates are due, none when from > to
    idx first = 1, last = 0;  // the blocks that take them
    bool factor = false;      // the block is then the next panel
  };
  enum Answer { Wait, Work, Finished };

  // At most `widest` neighbours are updated at once.
  PanelQueue(idx blocks, idx factored, idx widest);
  explicit operator bool() const { return bool(memory_); }

  // Ends the task and gives the next one. One thread at a time.
  Answer next(Task& task);
  // How many tasks have ended: before another one has, there is no use in asking again.
  idx ended() const { return ended_.load(std::memory_order_relaxed); }

 private:
  bool idle(idx block) const { return level_(block) >= 0; }

  const idx blocks_, factored_, widest_;
  const Scratch<idx> memory_;
  const Array<idx> level_;  // how many panels a block has behind it; negative while a thread is at work on it
  idx front_ = 0;           // the last panel that is factored
  std::atomic<idx> ended_ = 0;
};

}  // namespace lapack
