// What the threads of a factorization do next. The columns are cut into panels, which are factored one
// after the other; each then updates all the panels to its right. The level of a panel is the number of
// panels whose updates it has. The queue holds no matrix, and its layout is known to callers outside.
//
// The threads own `window` panels each, in turn, and keep them in their caches. The last `tail` panels belong
// to whoever has time. The next panel is factored as soon as it can be, while the other threads go on with
// their updates.
#pragma once

#include "base/views.hpp"

namespace lapack {

struct PanelQueue {
  idx nthreads, npanels;
  idx nfactor;  // the last panel to be factored, and so the level that those behind it must reach
  idx window, tail;
  idx cursor;  // no shared panel is below this level
  idx front;   // the last panel that is factored

  // A word for each panel follows: its level, or minus the level that a thread is bringing it to.
  static idx words(idx npanels) { return idx(sizeof(PanelQueue) / sizeof(idx)) + npanels; }
  idx& status(idx panel) { return reinterpret_cast<idx*>(this + 1)[panel - 1]; }
  idx owned() const { return max(npanels - tail, 0); }
};

struct PanelTask {
  enum Kind : idx { Finished = -1, Wait, Update, UpdateAndFactor } kind;
  idx from, to;     // the panels whose updates are due
  idx first, last;  // the panels that take them
};

// Panel 1 is factored before the queue begins.
void dag1d_init(idx nthreads, idx npanels, idx nfactor, idx window, idx tail, PanelQueue& queue);
// Wait, or Finished for a thread that will never have anything to do.
idx dag1d_task_init(idx thread, const PanelQueue& queue, PanelTask& task);
// Records that the task is done. This and the next are for one thread at a time.
void dag1d_task_commit(idx thread, PanelQueue& queue, PanelTask& task);
// The same; then makes it the thread's next task and returns its kind.
idx dag1d_task_commit_assign(idx thread, PanelQueue& queue, PanelTask& task);
// Returns `from`.
idx dag1d_task_query(const PanelTask& task, idx& from, idx& to, idx& first, idx& last);

}  // namespace lapack
