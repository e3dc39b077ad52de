/*
 * Hands out the updates and panel factorizations of an LU as tasks. Each call of next first books
 * the caller's finished task in the levels, then picks the next panel or else the leftmost idle
 * block that lags behind front_. A default Task names no blocks, so a thread's first call ends
 * nothing.
 */
#include "lapack/kernel/lu/panel_queue.hpp"

namespace lapack {

PanelQueue::PanelQueue(idx blocks, idx factored, idx widest)
    : blocks_(blocks), factored_(factored), widest_(widest), memory_(blocks), level_(memory_.get()) {
  if (memory_)
    for (idx block = 1; block <= blocks; ++block) level_(block) = 0;
}

PanelQueue::Answer PanelQueue::next(Task& task) {
  for (idx block = task.first; block <= task.last; ++block) level_(block) = task.to;
  if (task.factor) front_ = task.first;
  if (task.first <= task.last) ended_.store(ended_ + 1, std::memory_order_relaxed);
  task = {};

  const auto take = [&](idx first, idx last, bool factor) {
    task = {level_(first) + 1, front_, first, last, factor};
    for (idx block = first; block <= last; ++block) level_(block) = -1;
    return Work;
  };
  const idx next = front_ + 1;
  if (next <= factored_ && idle(next)) return take(next, next, true);
  bool all_done = front_ == factored_;
  for (idx first = next; first <= blocks_; ++first) {
    if (idle(first) && level_(first) < front_) {
      idx last = first;
      while (last < blocks_ && last - first + 1 < widest_ && level_(last + 1) == level_(first)) ++last;
      return take(first, last, false);
    }
    // A busy block may have been taken before the last panel was factored and come back in need of
    // its update, so it rules out Finished.
    all_done = all_done && idle(first);
  }
  return all_done ? Finished : Wait;
}

}  // namespace lapack
