#include "lapack/base/panel_queue.hpp"

namespace lapack {
namespace {

using enum PanelTask::Kind;

bool take(PanelQueue& q, PanelTask& task, const PanelTask& next) {
  task = next;
  for (idx k = task.first; k <= task.last; ++k) q.status(k) = task.kind == Update ? -task.to : -k;
  return true;
}

// A task in the panels first to last, none of which is factored yet.
bool take_own(PanelQueue& q, PanelTask& task, idx first, idx last) {
  const idx front = q.front;
  const bool factoring = front < q.nfactor;
  if (factoring && first == front + 1 && q.status(first) >= front - 1)
    return q.status(first) < front && take(q, task, {UpdateAndFactor, front, front, first, first});

  // The neighbours of the next panel stay one level back, so that it does not wait for them.
  const idx level = factoring ? min(max(first - 2, 1), front) : front;
  for (idx k = first; k <= last; ++k) {
    if (q.status(k) < 0 || q.status(k) >= level) continue;
    idx end = k;
    while (end < last && q.status(end + 1) == q.status(k)) ++end;
    return take(q, task, {Update, q.status(k) + 1, level, k, end});
  }
  return false;
}

// The leftmost of the shared panels that are furthest behind.
bool take_shared(PanelQueue& q, PanelTask& task) {
  bool arriving = false;  // a panel is on its way to a level that was passed
  for (idx level = q.cursor; level < q.nfactor; ++level) {
    for (idx k = max(q.owned(), q.front) + 1; k <= q.npanels; ++k) {
      if (q.status(k) != level) {
        arriving = arriving || q.status(k) == -level;
      } else if (level >= q.front) {
        return false;
      } else if (k == q.front + 1 && q.front < q.nfactor) {
        return take(q, task, {UpdateAndFactor, level + 1, q.front, k, k});
      } else {
        return take(q, task, {Update, level + 1, level + 1, k, k});
      }
    }
    if (!arriving) ++q.cursor;
  }
  return false;
}

}  // namespace

void dag1d_init(idx nthreads, idx npanels, idx nfactor, idx window, idx tail, PanelQueue& q) {
  q = {nthreads, npanels, nfactor, window, tail, 0, 1};
  for (idx k = 1; k <= npanels; ++k) q.status(k) = 0;
}

idx dag1d_task_init(idx thread, const PanelQueue& q, PanelTask& task) {
  const idx owned = q.owned();
  idx first = thread * q.window + 1, last = first + q.window - 1;
  if (thread == 0 && q.window > 1) first = 2;
  else if (thread == 0) first = last = q.nthreads + 1;

  if (first <= owned) task = {Wait, 0, 0, first, min(last, owned)};
  else task = {q.tail > 0 ? Wait : Finished, 0, 0, owned + 1, owned + 1};
  return task.kind;
}

void dag1d_task_commit(idx, PanelQueue& q, PanelTask& task) {
  if (task.kind == Update)
    for (idx k = task.first; k <= task.last; ++k) q.status(k) = task.to;
  else if (task.kind == UpdateAndFactor) q.front = q.status(task.first) = task.first;
  task.kind = Wait;
}

idx dag1d_task_commit_assign(idx thread, PanelQueue& q, PanelTask& task) {
  dag1d_task_commit(thread, q, task);
  bool pending = false;
  for (idx from = thread * q.window; from < q.owned(); from += q.nthreads * q.window) {
    const idx first = max(from, q.front) + 1, last = min(from + q.window, q.owned());
    if (first <= last && take_own(q, task, first, last)) return task.kind;
    for (idx k = first; k <= last; ++k) pending = pending || q.status(k) != q.nfactor;
  }
  if (!take_shared(q, task)) task.kind = pending || q.cursor != q.nfactor ? Wait : Finished;
  return task.kind;
}

idx dag1d_task_query(const PanelTask& task, idx& from, idx& to, idx& first, idx& last) {
  to = task.to, first = task.first, last = task.last;
  return from = task.from;
}

}  // namespace lapack
