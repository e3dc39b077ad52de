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

Tasks::Claim QueuedPanels::claim(Team team, PanelTask& task) {
  // What belongs to a part that has no thread is left to the end, where everybody waits for it. So as soon as
  // the parts have had the time to begin, the panels belong to those that did.
  idx& owners = queue().nthreads;
  begun_ = max(begun_, team.rank + 1);
  if (queue().front > 1) owners = begun_;
  bool more = false;
  const auto ask_for = [&](idx owner) {
    const idx kind = dag1d_task_commit_assign(owner, queue(), task);
    more = more || kind == PanelTask::Wait;
    return kind > PanelTask::Wait;
  };
  if (ask_for(team.rank)) return Tasks::Claimed;
  for (idx i = 0; i < owners; ++i)
    if (ask_for((queue().front + i) % owners)) return Tasks::Claimed;
  return more ? Tasks::NotYet : Tasks::None;
}

}  // namespace lapack
