#include "lapack/base/look_ahead.hpp"

namespace lapack {

QueuedPanels::QueuedPanels(Panels panels)
    : panels_(panels),
      factored_((panels.factored + panels.nb - 1) / panels.nb),
      count_(factored_ + (panels.n - panels.factored + panels.nb - 1) / panels.nb),
      memory_(PanelQueue::words(count_)) {}

Span QueuedPanels::columns(idx panel) const {
  const auto [n, factored, nb] = panels_;
  const idx from = panel <= factored_ ? (panel - 1) * nb : factored + (panel - factored_ - 1) * nb;
  return {from, min(nb, (panel <= factored_ ? factored : n) - from)};
}

PanelTask QueuedPanels::join(Thread team) {
  // The threads own single panels in turn, so a task never joins panels by who was faster. A shared panel for
  // each thread evens out their work.
  if (team.rank == 0) dag1d_init(team.size, count_, factored_, 1, team.size, queue());
  team.barrier();
  PanelTask task;
  dag1d_task_init(team.rank, queue(), task);
  return task;
}

bool QueuedPanels::claim(Team team, PanelTask& task) {
  while (!commits_.stopped()) {
    idx seen;
#pragma omp critical(jorv_lapack_panels)
    {
      seen = commits_.count(task.kind != PanelTask::Wait);
      dag1d_task_commit_assign(team.rank, queue(), task);
    }
    if (task.kind != PanelTask::Wait) return task.kind != PanelTask::Finished;
    commits_.wait(seen);
  }
  return false;
}

}  // namespace lapack
