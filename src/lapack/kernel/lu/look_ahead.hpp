// LU factorizations on a team, by panels of nb columns: one thread factors the next panel while the others
// still update with the last one. Both ways return false when the host wants no more.
#pragma once

#include <atomic>

#include "base/scratch.hpp"
#include "lapack/kernel/lu/factorization.hpp"
#include "lapack/kernel/lu/panel_queue.hpp"

namespace lapack {

// The team meets after every panel. This needs no memory.
bool factor_in_steps(LuFactorization& lu, idx nb, idx threads, Worker caller);

// The threads take their tasks from a queue and never meet. It factors the columns before `end`; those behind
// are factored last, as one block.
class QueuedLu {
 public:
  QueuedLu(LuFactorization& lu, idx end, idx nb);
  explicit operator bool() const { return bool(memory_); }
  bool run(idx threads);

 private:
  PanelQueue& queue() const { return *reinterpret_cast<PanelQueue*>(memory_.get()); }
  Span columns(idx first_panel, idx last_panel) const;
  void work(Worker worker);
  void wait(idx seen) const;

  LuFactorization& lu_;
  const idx end_, nb_;
  const idx factored_, panels_;  // before `end`, and in all
  const Scratch<idx> memory_;
  std::atomic<bool> stopped_ = false;
  alignas(64) std::atomic<idx> done_ = 0;  // tasks
};

}  // namespace lapack
